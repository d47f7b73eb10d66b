import type { PermissionKnobs } from './permission-profiles.ts';
import { indentUnit, patchSection } from './sections.ts';

const BOOLEANS = 'true|false';
const LEVELS = 'ask|allow|deny';

/** Updates the first line with this key, indentation and a known value. Other lines are left unchanged. */
function setKey(section: string, indent: string, key: string, known: string, value: string): string {
  const line = new RegExp(`^(${indent}${key}:)[ \\t]*(?:${known})[ \\t]*$`, 'm');
  return section.replace(line, `$1 ${value}`);
}

function patchFileGuardDefaults(section: string, unit: string, level: string): string {
  const guard = [
    `^${unit}file_guard:`,
    `${unit.repeat(2)}enabled:[ \\t]*(?:${BOOLEANS})`,
    `${unit.repeat(2)}defaults:`,
    ...['read', 'write', 'exec'].map((key) => `${unit.repeat(3)}${key}:[ \\t]*(?:${LEVELS})`),
  ];
  return section.replace(new RegExp(`${guard.join('[ \\t]*\\r?\\n')}[ \\t]*$`, 'm'), (block) =>
    ['read', 'write'].reduce((patched, key) => setKey(patched, unit.repeat(3), key, LEVELS, level), block),
  );
}

function applyPermissionsKnobs(section: string, knobs: PermissionKnobs): string {
  const unit = indentUnit(section);
  let patched = setKey(section, unit, 'enabled', BOOLEANS, String(knobs.enabled));
  patched = setKey(patched, unit, 'permission_mode', 'normal|strict', knobs.permissionMode);
  patched = setKey(patched, unit.repeat(2), 'bash', LEVELS, knobs.bashLevel);
  for (const tool of ['mcp_free_search', 'mcp_paid_search', 'mcp_fetch_webpage']) {
    patched = setKey(patched, unit.repeat(2), tool, LEVELS, knobs.networkLevel);
  }
  return patchFileGuardDefaults(patched, unit, knobs.fileGuardDefaultRw);
}

function renderPermissions(knobs: PermissionKnobs): string {
  return `permissions:
  enabled: ${knobs.enabled}
  permission_mode: ${knobs.permissionMode}
  tools:
    bash: ${knobs.bashLevel}
    mcp_free_search: ${knobs.networkLevel}
    mcp_paid_search: ${knobs.networkLevel}
    mcp_fetch_webpage: ${knobs.networkLevel}
  file_guard:
    enabled: true
    defaults:
      read: ${knobs.fileGuardDefaultRw}
      write: ${knobs.fileGuardDefaultRw}
      exec: allow
`;
}

/** Returns the text unchanged if the permissions already match. */
export function upsertPermissionsForProfile(text: string, knobs: PermissionKnobs): string {
  return patchSection(text, 'permissions', (section) =>
    // A quoted key means that something else wrote the section and keys may be missing, so it is rewritten.
    section?.startsWith('permissions:') ? applyPermissionsKnobs(section, knobs) : renderPermissions(knobs),
  );
}
