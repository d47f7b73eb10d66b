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

/** Sets the first line that has the key at this depth and one of the known values; any other is left alone. */
function setKey(section: string, indent: number, key: string, known: string, value: string): string {
  const line = new RegExp(`^( {${indent}}${key}:)[ \\t]*(?:${known})[ \\t]*$`, 'm');
  return section.replace(line, `$1 ${value}`);
}

const BOOLEANS = 'true|false';
const LEVELS = 'ask|allow|deny';

const FILE_GUARD = new RegExp(
  [
    '^ {2}file_guard:',
    ` {4}enabled:[ \\t]*(?:${BOOLEANS})`,
    ' {4}defaults:',
    ...['read', 'write', 'exec'].map((key) => ` {6}${key}:[ \\t]*(?:${LEVELS})`),
  ].join('[ \\t]*\\r?\\n') + '[ \\t]*$',
  'm',
);

function patchFileGuardDefaults(section: string, level: string): string {
  return section.replace(FILE_GUARD, (block) =>
    setKey(setKey(block, 6, 'read', LEVELS, level), 6, 'write', LEVELS, level),
  );
}

function applyPermissionsKnobs(section: string, knobs: PermissionKnobs): string {
  let patched = setKey(section, 2, 'enabled', BOOLEANS, String(knobs.enabled));
  patched = setKey(patched, 2, 'permission_mode', 'normal|strict', knobs.permissionMode);
  patched = setKey(patched, 4, 'bash', LEVELS, knobs.bashLevel);
  for (const tool of ['mcp_free_search', 'mcp_paid_search', 'mcp_fetch_webpage']) {
    patched = setKey(patched, 4, tool, LEVELS, knobs.networkLevel);
  }
  return patchFileGuardDefaults(patched, knobs.fileGuardDefaultRw);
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
  // A value on the key's own line: a second key of this name would make the whole file unreadable.
  const inline = findTopLevelSection(text, /^permissions:/m);
  if (inline) return text.slice(0, inline.start) + renderPermissions(knobs) + text.slice(inline.end);

  const before = text.trimEnd();
  return before ? `${before}\n\n${renderPermissions(knobs)}` : renderPermissions(knobs);
}
