import type { PermissionKnobs } from './permission-profiles.ts';

/**
 * Edits the agent's "config.yaml" as text: its comments, its order and everything that the agent or the user
 * wrote there have to survive, which no parse and print would give.
 */

interface Section {
  start: number;
  end: number;
}

/** A top-level key with its block, up to the next top-level key. */
function findTopLevelSection(text: string, header: RegExp): Section | undefined {
  const found = header.exec(text);
  if (!found) return undefined;
  const bodyStart = found.index + found[0].length;
  const next = /^[A-Za-z_]\w*:/m.exec(text.slice(bodyStart));
  return { start: found.index, end: next ? bodyStart + next.index : text.length };
}

const BOOLEANS = 'true|false';
const LEVELS = 'ask|allow|deny';

/** What one level of the section is indented by: two blanks, unless someone has written the file anew by hand. */
function indentUnit(section: string): string {
  return /^([ \t]+)[^\s#]/m.exec(section)?.[1] ?? '  ';
}

/** Sets the first line that has the key at this indentation and one of the known values; any other is left alone. */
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

/** Gives back the same text when the permissions hold already. */
export function upsertPermissionsForProfile(text: string, knobs: PermissionKnobs): string {
  const section = findTopLevelSection(text, /^permissions:[ \t]*(?:#.*)?$/m);
  if (section) {
    const patched = applyPermissionsKnobs(text.slice(section.start, section.end), knobs);
    return text.slice(0, section.start) + patched + text.slice(section.end);
  }
  // Another way to write the key or its value: a second key of this name would make the whole file unreadable.
  const unusual = findTopLevelSection(text, /^(["']?)permissions\1[ \t]*:/m);
  if (unusual) return text.slice(0, unusual.start) + renderPermissions(knobs) + text.slice(unusual.end);

  const before = text.trimEnd();
  return before ? `${before}\n\n${renderPermissions(knobs)}` : renderPermissions(knobs);
}
