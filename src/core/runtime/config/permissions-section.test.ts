import { expect, test } from 'vitest';
import { parse } from 'yaml';
import { resolveDovrinPermissionConfig } from './permission-profiles.ts';
import { upsertPermissionsForProfile } from './permissions-section.ts';

const apply = (text: string, profile: string) =>
  upsertPermissionsForProfile(text, resolveDovrinPermissionConfig(profile));

function settings(enabled: boolean, mode: string, level: string) {
  return {
    enabled,
    permission_mode: mode,
    tools: { bash: level, mcp_free_search: level, mcp_paid_search: level, mcp_fetch_webpage: level },
    file_guard: { enabled: true, defaults: { read: level, write: level, exec: 'allow' } },
  };
}

const PROFILES = [
  ['default', settings(true, 'strict', 'ask')],
  ['auto_approve', settings(true, 'normal', 'allow')],
  ['full_access', settings(false, 'normal', 'allow')],
  ['Full_Access', settings(true, 'normal', 'allow')],
  ['', settings(true, 'normal', 'allow')],
] as const;

test.each(PROFILES)('applies profile "%s" to a new, a changed and an unchanged file', (profile, expected) => {
  const fresh = apply('', profile);
  expect(fresh.startsWith('permissions:\n')).toBe(true);
  expect(parse(fresh)).toEqual({ permissions: expected });

  for (const [other] of PROFILES) expect(apply(apply('', other), profile)).toBe(fresh);
  expect(apply(fresh, profile)).toBe(fresh);
});

const FILE = `# written by hand
model: x

permissions: # keep an eye on this
  enabled: true   
  permission_mode: normal
  # which tools
  tools:
    bash: allow
    other_tool: deny
    mcp_free_search: allow
  file_guard:
    enabled: false
    defaults:
      read: allow
      write: allow
      exec: deny
  rules: [a, b]
# about the next section
logging:
  bash: allow
`;

test.each(['\n', '\r\n'])('changes only its own values, with line endings %j', (lineEnd) => {
  const strict = FILE.replace('enabled: true   ', 'enabled: true')
    .replace('permission_mode: normal', 'permission_mode: strict')
    .replace('    bash: allow', '    bash: ask')
    .replace('mcp_free_search: allow', 'mcp_free_search: ask')
    .replace('read: allow', 'read: ask')
    .replace('write: allow', 'write: ask');
  expect(apply(FILE.replaceAll('\n', lineEnd), 'default')).toBe(strict.replaceAll('\n', lineEnd));
});

test('applies the profile to a manually reindented file', () => {
  const wide = FILE.replace(/^ +/gm, (indent) => indent.repeat(2));
  expect(parse(apply(wide, 'default'))).toEqual(parse(apply(FILE, 'default')));
});

test('preserves unknown values and structures', () => {
  const unknown = `permissions:
  enabled: yes
  tools:
    bash: sometimes
  file_guard:
    enabled: true
    defaults:
      exec: allow
      read: allow
      write: allow
`;
  expect(apply(unknown, 'default')).toBe(unknown);
});

test.each([
  'permissions: {enabled: true}',
  'permissions: {enabled: true,\n  tools: {}}',
  'permissions: null',
  '"permissions":\n  enabled: false',
])('never produces a duplicate section: %s', (section) => {
  const text = `a: 1\n${section}\nb: 2\n`;
  expect(parse(apply(text, 'default'))).toEqual({ a: 1, permissions: settings(true, 'strict', 'ask'), b: 2 });
});

test('appends a missing section after one blank line', () => {
  expect(apply('a: 1\n\n\n', 'default').startsWith('a: 1\n\npermissions:\n')).toBe(true);
});
