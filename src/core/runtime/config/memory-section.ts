import { findBlockEnd, indentOf, indentUnit, isFlowSection, patchSection } from './sections.ts';

const MEMORY_SERVER = 'tamsel-memory';
const NAME = `name:[ \\t]*(["']?)${MEMORY_SERVER}\\1[ \\t]*(?:#.*)?\\r?$`;

/** The agent expands these placeholders from its environment, and the token from the secrets frame on stdin. */
const ENVIRONMENT = {
  OSTM_SERVICE_PIPE: '${OSTM_SERVICE_PIPE}',
  OSTM_SERVICE_TOKEN: '${OSTM_SERVICE_TOKEN}',
  OSTM_TAMSELDEVU_USER_ID: '${OSTM_TAMSELDEVU_USER_ID}',
  OSTM_TAMSELDEVU_REQUEST_FIELDS_JSON: '${OSTM_TAMSELDEVU_REQUEST_FIELDS_JSON}',
  PYTHONIOENCODING: 'utf-8',
  PYTHONUTF8: "'1'",
};
const ARGS = ['args: []'];
const ENV = ['env:', ...Object.entries(ENVIRONMENT).map(([key, value]) => `  ${key}: ${value}`)];

/** Replaces the agent's built-in memory with the memory sidecar. Idempotent. */
export function patchOstrumMemoryConfig(text: string): string {
  let patched = text.replace(/^(auto_memory_enabled:)[ \t]*true[ \t]*$/m, '$1 false');
  if (!/^auto_memory_enabled:/m.test(patched)) {
    patched = patched.replace(/^(---[ \t]*\r?\n)?/, '$1auto_memory_enabled: false\n');
  }
  if (isFlowSection(patched, 'mcp')) return patched;
  return patchSection(patched, 'mcp', (section = 'mcp:\n') => registerServer(section));
}

function registerServer(section: string): string {
  const lines = section.split('\n');
  const unit = indentUnit(section);
  const servers = lines.findIndex((line) => line.startsWith(`${unit}servers:`));
  if (servers === -1) return insert(lines, 1, [`${unit}servers:`, ...renderServer(unit.repeat(2))]);

  const flow = /^(.*?servers:[ \t]*)\[[ \t]*(\]?)/.exec(lines[servers]!);
  if (flow?.[2]) {
    lines[servers] = flow[1]!.trimEnd();
    return insert(lines, servers + 1, renderServer(unit.repeat(2)));
  }
  const end = findBlockEnd(lines, servers);
  const list = lines.slice(servers, end);
  if (flow) {
    if (list.join('\n').includes(MEMORY_SERVER)) return section;
    const server = {
      name: MEMORY_SERVER,
      command: '${OSTM_MCP_EXE}',
      args: [],
      env: { ...ENVIRONMENT, PYTHONUTF8: '1' },
    };
    lines[servers] = lines[servers]!.replace('[', () => `[${JSON.stringify(server)}, `);
    return lines.join('\n');
  }

  const known = list.findIndex((line) => new RegExp(`^[ \\t]*(?:-[ \\t]+)?${NAME}`).test(line));
  if (known !== -1) return completeServer(lines, servers + known);
  const firstItem = list.slice(1).find((line) => /^[ \t]*-/.test(line));
  const indent = firstItem === undefined ? unit.repeat(2) : firstItem.slice(0, indentOf(firstItem));
  return insert(lines, servers + 1, renderServer(indent));
}

/** Adds the keys missing from an entry written by an earlier version. */
function completeServer(lines: string[], name: number): string {
  const line = lines[name]!;
  // Unless `name` is the entry's first key, other keys may precede it and missing ones can't be detected.
  if (!line.trimStart().startsWith('-')) return lines.join('\n');
  const indent = ' '.repeat(line.indexOf('name:'));
  const entry = lines.slice(name + 1, findBlockEnd(lines, name));
  const lacks = (key: string) => !entry.some((other) => new RegExp(`^${indent}${key}[ \\t]*:`).test(other));
  const missing = [...(lacks('args') ? ARGS : []), ...(lacks('env') ? ENV : [])];
  return insert(
    lines,
    name + 1,
    missing.map((text) => indent + text),
    line.endsWith('\r') ? '\r' : '',
  );
}

function renderServer(indent: string): string[] {
  const keys = ['command: ${OSTM_MCP_EXE}', ...ARGS, ...ENV];
  return [`${indent}- name: ${MEMORY_SERVER}`, ...keys.map((key) => `${indent}  ${key}`)];
}

function insert(lines: string[], at: number, added: string[], lineEnd = ''): string {
  return [...lines.slice(0, at), ...added.map((line) => line + lineEnd), ...lines.slice(at)].join('\n');
}
