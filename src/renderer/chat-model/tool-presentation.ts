/*
 * Decides how a tool call is presented: its kind, its label and the argument that says most about
 * it. A name is normalized and looked up in an ordered table, and the kind found there selects the
 * keys under which the main argument is sought. `filesOfSteps` builds on the same result to list
 * files, so a change to the table also changes which files are found. The text helpers at the end
 * are independent of kinds and share `previewText`.
 */
import type { ChatMessage } from '#shared/chat/chat';
import { type Fields, isFields, textOf } from '#shared/lib/fields';
import type { ChatRunTool } from './run.ts';
import { isAskUserToolName, normalizeToolName, turnTools } from './turn-tools.ts';
import { groupConversationTurns } from './turns.ts';

/**
 * Each kind needs its entry in `PRIMARY_ARGUMENT`, which the `Record` type there enforces.
 */
export type ToolKind =
  | 'command'
  | 'download'
  | 'image'
  | 'file-edit'
  | 'file-create'
  | 'file-search'
  | 'file-read'
  | 'web'
  | 'general';

interface ToolClass {
  kind: ToolKind;
  label: string;
  /** Exact tool names. */
  names?: string[];
  /** Substrings of tool names. */
  parts?: string[];
  /**
   * Start of a tool name. A class with a prefix counts as certain in `isClassCertain` without a
   * look at the words.
   */
  prefix?: string;
}

/** The first match wins. Names are lowercase and have no namespace. */
const TOOL_CLASSES: ToolClass[] = [
  {
    kind: 'command',
    label: '运行命令',
    names: ['bash', 'shell', 'sh', 'cmd', 'exec', 'terminal', 'powershell', 'command', 'run_code', 'execute_code'],
    parts: ['run_command', 'execute_command', 'exec_command', 'shell_command', 'run_shell', 'run_script'],
  },
  { kind: 'download', label: '发送文件', names: ['send_file', 'send_files', 'send_file_to_user'] },
  { kind: 'download', label: '下载文件', parts: ['download'] },
  {
    kind: 'image',
    label: '生成图片',
    names: ['text_to_image', 'draw_image'],
    parts: ['imagegen', 'generate_image', 'create_image'],
  },
  {
    kind: 'file-edit',
    label: '编辑文件',
    names: ['edit', 'multi_edit', 'patch'],
    parts: ['apply_patch', 'edit_file', 'search_replace', 'str_replace', 'update_file'],
  },
  {
    kind: 'file-create',
    label: '文件创建',
    names: ['write', 'create'],
    parts: ['write_file', 'create_file', 'save_file', 'export_file'],
  },
  {
    kind: 'file-search',
    label: '查找文件',
    names: ['ls', 'list', 'find'],
    parts: ['grep', 'glob', 'find_file', 'list_file', 'search_file', 'directory', 'readdir'],
  },
  {
    kind: 'file-read',
    label: '读取文件',
    names: ['read', 'view', 'cat'],
    parts: [
      'read_file',
      'read_pdf',
      'read_text',
      'view_file',
      'open_file',
      'load_file',
      'view_image',
      'inspect_image',
      'open_image',
      'visual_question',
      'image_reading',
    ],
  },
  {
    kind: 'web',
    label: '网页搜索',
    names: ['mcp_free_search', 'mcp_paid_search', 'mcp_fetch_webpage', 'fetch_webpage', 'fetch_web_page'],
    parts: ['web', 'browser', 'fetch', 'http', 'url', 'search'],
  },
  { kind: 'general', label: '定时任务', names: ['cron'], prefix: 'cron_' },
];

/**
 * Expects a normalized name. Exact names do not take precedence across classes: a substring in an
 * earlier class beats an exact name in a later one, so a broad part such as 'search' or 'url' must
 * stay near the end of the table.
 */
function findClass(bareName: string): ToolClass | undefined {
  return TOOL_CLASSES.find(
    ({ names, parts, prefix }) =>
      names?.includes(bareName) ||
      (prefix && bareName.startsWith(prefix)) ||
      parts?.some((part) => bareName.includes(part)),
  );
}

/** Whether the tool surely does what its class says. "delete_directory" is in the one that finds files. */
export function isClassCertain(name: string): boolean {
  const bareName = normalizeToolName(name);
  const { names = [], parts = [], prefix } = findClass(bareName) ?? {};
  if (prefix || names.includes(bareName)) return true;
  // The vocabulary of the class: every word of its names and parts, plus 'file'. A name is certain
  // if it has no other word, apart from a plural 's'. 'read_files' passes through 'read' and
  // 'file', while 'delete_directory' fails at 'delete'.
  const known = new Set(['file', ...[...names, ...parts].flatMap((each) => each.split('_'))]);
  return bareName.split('_').every((word) => known.has(word) || known.has(word.replace(/s$/, '')));
}

export function classifyTool(name: string): Pick<ToolClass, 'kind' | 'label'> {
  // Comes before the table so that no substring in it can claim a question to the user.
  if (isAskUserToolName(name)) return { kind: 'general', label: '询问你' };
  const bareName = normalizeToolName(name);
  const found = findClass(bareName);
  if (!found) return { kind: 'general', label: '调用工具' };
  // The download class is also matched by names that send, so the direction is read from the name.
  // The kind stays 'download' either way.
  const isSent = found.kind === 'download' && /send|upload/.test(bareName);
  return { kind: found.kind, label: isSent ? '发送文件' : found.label };
}

export interface ToolPresentation {
  kind: ToolKind;
  label: string;
  /** The most informative argument. */
  primary?: { label: string; value: unknown };
  /** The other arguments. */
  additionalInput?: unknown;
}

/**
 * Shared by the kinds that work on files. The order matters where a call has several of these
 * keys: with both `path` and `directory`, `path` is shown.
 */
const FILE_ARGUMENT = {
  label: '文件路径',
  keys: ['file_path', 'filePath', 'path', 'file', 'filename', 'directory', 'dir'],
};

/** Candidate keys for the primary argument, in order of preference. */
const PRIMARY_ARGUMENT: Record<ToolKind, { label: string; keys: string[] }> = {
  command: { label: '命令', keys: ['command', 'cmd', 'script', 'code'] },
  web: { label: '搜索内容', keys: ['query', 'search_query', 'q', 'keyword', 'url'] },
  image: { label: '图片信息', keys: ['prompt', 'description', 'text'] },
  download: { label: '下载地址', keys: ['url', 'download_url', ...FILE_ARGUMENT.keys] },
  general: { label: '工具名称', keys: ['tool_name', 'tool'] },
  'file-edit': FILE_ARGUMENT,
  'file-create': FILE_ARGUMENT,
  'file-read': FILE_ARGUMENT,
  'file-search': { ...FILE_ARGUMENT, keys: [...FILE_ARGUMENT.keys, 'pattern', 'query'] },
};

export function getToolPresentation({
  name,
  displayName,
  input,
}: Pick<ChatRunTool, 'name' | 'displayName' | 'input'>): ToolPresentation {
  const toolClass = classifyTool(name);
  if (isAskUserToolName(name)) return toolClass;
  // A display name that is blank after trimming gives way to the label of the class.
  const presentation: ToolPresentation = { ...toolClass, label: displayName?.trim() || toolClass.label };
  const argument = PRIMARY_ARGUMENT[toolClass.kind];

  const fields = isFields(input) ? input : undefined;
  // Empty values are passed over, so `{ file_path: '', path: 'a.txt' }` selects `path`.
  const key = argument.keys.find((candidate) => isPresent(fields?.[candidate]));
  // Some calls have a bare string instead of named arguments, and it then serves as the main one.
  // For the general kind the main value is a tool name, so the string is left for
  // `additionalInput`.
  const plainInput = typeof input === 'string' && toolClass.kind !== 'general' ? input : undefined;
  const value = key ? fields![key] : plainInput;
  // Fall back to the tool name if the arguments are missing or truncated.
  if (isPresent(value)) presentation.primary = { label: argument.label, value };
  else if (name.trim()) presentation.primary = { label: PRIMARY_ARGUMENT.general.label, value: name.trim() };

  if (fields) {
    const rest = Object.entries(fields).filter(([field]) => !argument.keys.includes(field));
    if (rest.length > 0) presentation.additionalInput = Object.fromEntries(rest);
  } else if (isPresent(input) && input !== value) {
    // Reached by input without fields, such as a general tool's string. The comparison with
    // `value` keeps a string that is already the main argument from showing twice.
    presentation.additionalInput = input;
  }
  return presentation;
}

/** Returns the files that the steps have read or written, as the agent has named them. */
export function filesOfSteps(
  messages: readonly ChatMessage[],
  latest: readonly Pick<ChatRunTool, 'name' | 'input' | 'isError'>[] = [],
): string[] {
  // Turns are grouped first because call ids are matched within a turn and may recur in the next.
  // The latest steps go last, which keeps the order of work, and repeated paths are not removed.
  return [...groupConversationTurns(messages).flatMap(turnTools), ...latest].flatMap((tool) => {
    const { kind, primary } = getToolPresentation(tool);
    // The agent may try paths where there is no file before it finds the right one.
    if (tool.isError || !['file-read', 'file-create', 'file-edit'].includes(kind)) return [];
    return textOf(primary?.value) ?? [];
  });
}

/**
 * `false`, 0 and empty lists count as present, so a plain truth test would not do.
 */
function isPresent(value: unknown): boolean {
  return value !== undefined && value !== null && value !== '';
}

/** Formats arguments for display, with real line breaks instead of JSON escapes. */
export function readableInput(input: unknown): string {
  if (!isFields(input)) return previewText(input);
  const values = Object.values(input);
  // A single value needs no name: `{ command: 'ls' }` becomes 'ls', while `{ a: 1, b: 'x' }`
  // becomes the lines 'a: 1' and 'b: x'.
  return values.length === 1 ? previewText(values[0]) : namedInput(input);
}

/** Like `readableInput`, but also names a single argument. */
export function namedInput(input: Fields): string {
  const fields = Object.entries(input).map(([name, value]) => ({ name, text: previewText(value) }));
  // A text of several lines starts below its name, so that its first line is aligned with the
  // rest.
  return fields.map(({ name, text }) => `${name}:${text.includes('\n') ? '\n' : ' '}${text}`).join('\n');
}

export interface ToolPreview {
  text: string;
  truncated: boolean;
}

/**
 * Counted in UTF-16 units, as `length` and `slice` do.
 */
const PREVIEW_LENGTH = 8000;

export function formatToolPreview(value: unknown): ToolPreview {
  const text = previewText(value);
  // `truncated` compares the full length, so a text of exactly 8000 is returned whole and not
  // marked.
  return { text: text.slice(0, PREVIEW_LENGTH), truncated: text.length > PREVIEW_LENGTH };
}

function previewText(value: unknown): string {
  // Must come before `JSON.stringify`, which would turn null into the word 'null'.
  if (value === undefined || value === null) return '';
  if (typeof value === 'string') return value;
  try {
    // `JSON.stringify` returns undefined for a function or a symbol, hence the second fallback. It
    // throws on cycles and on a BigInt, which the catch turns into plain `String` output.
    return JSON.stringify(value, null, 2) ?? String(value);
  } catch {
    return String(value);
  }
}
