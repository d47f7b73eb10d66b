import { isMap, isScalar, parseDocument } from 'yaml';
import { fieldsOf } from '#shared/lib/fields';
import type { PermissionKnobs } from './permission-profiles.ts';
import { indentUnit, patchSection } from './sections.ts';

interface Setting {
  path: string[];
  value: string | boolean;
}

function settingsOf(knobs: PermissionKnobs): Setting[] {
  const { enabled, permissionMode, bashLevel, networkLevel, fileGuardDefaultRw } = knobs;
  const values = {
    enabled,
    permission_mode: permissionMode,
    'tools.bash': bashLevel,
    'tools.mcp_free_search': networkLevel,
    'tools.mcp_paid_search': networkLevel,
    'tools.mcp_fetch_webpage': networkLevel,
    'file_guard.defaults.read': fileGuardDefaultRw,
    'file_guard.defaults.write': fileGuardDefaultRw,
  };
  return Object.entries(values).map(([path, value]) => ({ path: ['permissions', ...path.split('.')], value }));
}

/** The agent's parser accepts a key that is there twice, and takes the last one. */
export const parseYaml = (text: string) => parseDocument(text, { uniqueKeys: false });

/** Replaces only the values themselves, so that the user's comments and formatting stay. */
function replaceValues(section: string, settings: readonly Setting[]): string {
  const document = parseYaml(section);
  const edits = settings.flatMap(({ path, value }) => {
    const node = document.getIn(path, true);
    return isScalar(node) && node.source && node.value !== value ? { range: node.range!, value } : [];
  });
  return edits
    .sort((a, b) => b.range[0] - a.range[0])
    .reduce((text, { range: [start, end], value }) => text.slice(0, start) + String(value) + text.slice(end), section);
}

/** Adds the missing values. This formats the whole section anew, but keeps its comments. */
function addValues(section: string, settings: readonly Setting[]): string {
  const document = parseYaml(section);
  const missing = settings.filter(({ path }) => document.getIn(path) === undefined);
  if (missing.length === 0 || document.errors.length > 0) return section;
  for (const { path, value } of missing) {
    for (const parent of path.slice(1, -1).map((_, index) => path.slice(0, index + 2))) {
      const node = document.getIn(parent, true);
      if (isMap(node)) continue;
      const map = document.createNode({});
      // All of its keys may be commented out.
      map.commentBefore = isScalar(node) ? node.comment : undefined;
      document.setIn(parent, map);
    }
    document.setIn(path, value);
  }
  const text = document.toString({ indent: indentUnit(section).length, lineWidth: 0, flowCollectionPadding: false });
  return section.includes('\r\n') ? text.replaceAll('\n', '\r\n') : text;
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
  return patchSection(text, 'permissions', (section) => {
    // A quoted key means that something else wrote the section and keys may be missing, so it is rewritten.
    if (!section?.startsWith('permissions:')) return renderPermissions(knobs);
    const settings = settingsOf(knobs);
    return addValues(replaceValues(section, settings), settings);
  });
}

/** Whether the agent reads these permissions from the file. */
export function hasPermissions(text: string, knobs: PermissionKnobs): boolean {
  const content: unknown = parseYaml(text).toJS();
  return settingsOf(knobs).every(({ path, value }) => {
    return path.reduce<unknown>((parent, key) => fieldsOf(parent)[key], content) === value;
  });
}
