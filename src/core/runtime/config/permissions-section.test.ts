/*
 * Checks that writing a permission profile into YAML text yields the profile's values and leaves
 * the user's own text alone. The tests run a profile name through the resolver and the patcher,
 * then compare either the parsed result, where formatting may change, or the exact text, where it
 * may not. A handwritten sample file serves most cases, and the table tests derive their odd
 * inputs from it by search and replace.
 */
import { expect, test } from 'vitest';
import { parse } from 'yaml';
import { resolveDovrinPermissionConfig } from './permission-profiles.ts';
import { hasPermissions, upsertPermissionsForProfile } from './permissions-section.ts';

const apply = (text: string, profile: string) =>
  upsertPermissionsForProfile(text, resolveDovrinPermissionConfig(profile));

/**
 * One level fills the shell, the search and fetch tools and the file defaults, because in the
 * profiles tested here these move together. The file guard's own switch and "exec" are fixed, as
 * they are written only when a section is rendered from nothing.
 */
function settings(enabled: boolean, mode: string, level: string) {
  return {
    enabled,
    permission_mode: mode,
    tools: { bash: level, mcp_free_search: level, mcp_paid_search: level, mcp_fetch_webpage: level },
    file_guard: { enabled: true, defaults: { read: level, write: level, exec: 'allow' } },
  };
}

/**
 * Names match exactly: "Full_Access" and the empty name get the same values as "auto_approve", so
 * only the exact "full_access" turns the permissions off.
 */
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

  // Every profile is reached from every other one, and the text must equal a fresh file byte for
  // byte, so no value of the earlier profile can linger.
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
    mcp_paid_search: ask
    mcp_fetch_webpage: ask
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
  // A string pattern replaces only its first match. The four spaces before "bash" keep the
  // two-space entry under "logging" out of it, which must stay "allow". The "exec" value and the
  // disabled file guard are no part of the profile's edits and stay too.
  const strict = FILE.replace('permission_mode: normal', 'permission_mode: strict')
    .replace('    bash: allow', '    bash: ask')
    .replace('mcp_free_search: allow', 'mcp_free_search: ask')
    .replace('read: allow', 'read: ask')
    .replace('write: allow', 'write: ask');
  expect(apply(FILE.replaceAll('\n', lineEnd), 'default')).toBe(strict.replaceAll('\n', lineEnd));
});

test('applies the profile to a manually reindented file', () => {
  // Doubles each indent, so two spaces become four and four become eight.
  const wide = FILE.replace(/^ +/gm, (indent) => indent.repeat(2));
  expect(parse(apply(wide, 'default'))).toEqual(parse(apply(FILE, 'default')));
});

test.each([
  ['comments behind the values', (file: string) => file.replace(/(allow|true|normal)$/gm, '$1 # mine')],
  ['quoted values', (file: string) => file.replace(/: (allow|normal)$/gm, ": '$1'").replace('true', '"true"')],
  ['values that only the agent knows', (file: string) => file.replace(/allow$/gm, 'sometimes').replace('true', 'yes')],
  ['another order', (file: string) => file.replace(/( +read: allow\n)( +write: allow\n)/, '$2      # why\n$1')],
  ['missing keys', (file: string) => file.replace(/^ +(bash|read|permission_mode): .*\n/gm, '')],
  ['keys that are commented out', (file: string) => file.replace(/^( +)(bash|other_tool|mcp_\w+): /gm, '$1# $2: ')],
  [
    'sections on one line',
    (file: string) => file.replace(/defaults:[^]*deny$/m, 'defaults: {read: allow, exec: deny}'),
  ],
])('the default profile holds in a file with %s', (_, rewrite) => {
  const file = rewrite(FILE);
  // Guards the table itself: a pattern that no longer matches the sample would otherwise test the
  // plain file again.
  expect(file).not.toBe(FILE);
  const patched = apply(file, 'default');
  expect(parse(patched)).toMatchObject({
    model: 'x',
    permissions: {
      ...settings(true, 'strict', 'ask'),
      file_guard: { enabled: false, defaults: { read: 'ask', write: 'ask' } },
      rules: ['a', 'b'],
    },
  });
  // Compared with the rewritten file, not the sample, since some rewrites also touch the "logging"
  // section.
  expect(patched.split('logging:')[1]).toBe(file.split('logging:')[1]);
  // Includes keys that were commented out: "# bash: allow" has to survive next to the real "bash"
  // that gets added.
  for (const [comment] of file.matchAll(/#.*/g)) expect(patched).toContain(comment);
  expect(apply(patched, 'default')).toBe(patched);
});

test('a file that the profile does not reach is noticed', () => {
  const knobs = resolveDovrinPermissionConfig('default');
  // The patch reaches the first section, but the parser takes the last one, so "enabled: false"
  // still wins and the check has to report it.
  const twice = `${apply('', 'default')}permissions:\n  enabled: false\n`;
  expect([apply('', 'default'), apply(twice, 'default')].map((text) => hasPermissions(text, knobs))).toEqual([
    true,
    false,
  ]);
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
