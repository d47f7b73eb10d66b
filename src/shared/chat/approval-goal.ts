/*
 * Finds one short line that tells the user what a tool call is for. A goal that the agent stated
 * itself outranks one inferred from the tool's name and arguments, so all four texts are searched
 * for it before inference starts. Stated goals are matched with loose patterns first and read from
 * parsed JSON second, which copes with prose, fences and half-broken arguments. Inference turns
 * the tool name into a Chinese verb and joins it to the file, query, URL or command found in the
 * text. The functions keep no state between calls and share only constant tables and patterns.
 */
import { type Fields, isFields } from '../lib/fields.ts';
import { parseJson } from '../lib/json.ts';

/** The fields of an approval that may contain its goal. */
export interface GoalSource {
  description?: string;
  commandText?: string;
  commandPreview?: string;
  /**
   * Comes last among the texts. Like the description, it is not tried as a bare command line.
   */
  warningText?: string;
  /** The goal extracted when the approval was requested. */
  callGoal?: string;
  /**
   * If it is blank, inferApprovalGoal looks for a name in backticks in the text instead.
   */
  toolName?: string;
}

/** Returns a one-line summary of the tool call: the agent's stated goal, or one inferred from the arguments. */
export function resolveCallGoal(presentation: GoalSource): string | undefined {
  const { description, commandText, commandPreview, warningText, toolName } = presentation;
  const storedGoal = presentation.callGoal?.trim();
  // The order is the precedence, and || lets empty strings fall through as well as undefined. A
  // stored goal that ends in an ellipsis gives way to an inferred one, but is still returned if
  // inference finds nothing.
  return (
    extractCallGoal(description) ||
    extractCallGoal(commandText) ||
    extractCallGoal(commandPreview) ||
    extractCallGoal(warningText) ||
    (storedGoal && !isClippedText(storedGoal) && storedGoal) ||
    inferApprovalGoal(toolName, description) ||
    inferApprovalGoal(toolName, commandText) ||
    inferDirectCommandGoal(toolName, commandText) ||
    inferApprovalGoal(toolName, commandPreview) ||
    inferDirectCommandGoal(toolName, commandPreview) ||
    inferApprovalGoal(toolName, warningText) ||
    storedGoal ||
    undefined
  );
}

/** Tried in this order. */
const STATED_GOALS = [
  /["']call_goal["']\s*:\s*"((?:\\.|[^"\\])*)"/is,
  /["']call_goal["']\s*:\s*'((?:\\.|[^'\\])*)'/is,
  /["']callGoal["']\s*:\s*"((?:\\.|[^"\\])*)"/is,
  /["']callGoal["']\s*:\s*'((?:\\.|[^'\\])*)'/is,
  /call_goal\s*[：:=]\s*"((?:\\.|[^"\\])*)"/is,
  /call_goal\s*[：:=]\s*'((?:\\.|[^'\\])*)'/is,
  /call_goal\s*[：:=]\s*`([^`]+)`/i,
  /call_goal\s*[：:=]\s*([^\r\n,}`]+)/i,
];
/**
 * The body ends at the next three backticks, so it can't contain another fence. A tag other than
 * json stays in the body as its first word.
 */
const FENCED_BLOCK = /```(?:json)?\s*(.*?)```/gis;
/**
 * Matches innermost braces only: an object that has another object inside it is not found by this
 * pattern.
 */
const BRACES_WITH_GOAL = /\{[^{}]*call_goal[^{}]*\}/gi;

/** Extracts the agent's `call_goal` from JSON or loosely formatted text. */
export function extractCallGoal(text: string | undefined): string | undefined {
  if (!text) return undefined;
  const normalized = normalizeApprovalText(text);
  for (const pattern of STATED_GOALS) {
    // The patterns have no g flag, so exec starts at the beginning of the text each time. An empty
    // capture counts as no match and the next pattern is tried. For "call_goal: 读取配置, path: a" the
    // last pattern stops at the comma and gives "读取配置".
    const goal = cleanGoal(pattern.exec(normalized)?.[1] ?? '');
    if (goal) return goal;
  }
  for (const body of fencedBlocks(normalized)) {
    // The recursion is one level deep, since a fenced body has no complete fence of its own.
    const goal = extractCallGoal(body) ?? extractCallGoalFromRecord(parseRecord(body));
    if (goal) return goal;
  }
  for (const [span] of normalized.matchAll(BRACES_WITH_GOAL)) {
    const goal = extractCallGoalFromRecord(parseRecord(span));
    if (goal) return goal;
  }
  return undefined;
}

const FETCH = '抓取';
const EXECUTE = '执行';

/**
 * Written as verb to tool names for reading, then inverted for lookup by tool. Names must be in
 * lower case with underscores, because verbOf brings a tool name into that form before the lookup.
 */
const VERB_BY_TOOL = new Map(
  Object.entries({
    写入: ['write', 'write_file', 'create', 'create_file', 'save_file', 'export_file'],
    编辑: ['edit', 'edit_file', 'multi_edit', 'update_file', 'patch', 'apply_patch', 'search_replace', 'str_replace'],
    读取: ['read', 'read_file', 'read_text_file', 'read_pdf', 'view', 'view_file', 'open_file', 'load_file'],
    删除: ['delete', 'delete_file', 'remove_file'],
    发送: ['send_file', 'send_files', 'send_file_to_user'],
    查找: ['grep', 'glob', 'find', 'find_file', 'find_files', 'search_file', 'search_files'],
    搜索: ['search', 'web_search', 'search_web'],
    [FETCH]: ['fetch', 'fetch_url', 'web_fetch', 'fetch_webpage', 'fetch_web_page'],
    [EXECUTE]: [
      'bash',
      'shell',
      'sh',
      'cmd',
      'exec',
      'terminal',
      'powershell',
      'command',
      'run_command',
      'run_shell',
      'run_script',
      'run_code',
      'exec_command',
      'execute_command',
      'execute_code',
      'shell_command',
    ],
  }).flatMap(([verb, tools]) => tools.map((tool) => [tool, verb])),
);
const FILE_VERBS = ['写入', '编辑', '读取', '删除', '发送'];
const QUERY_VERBS = ['查找', '搜索'];
const COMMAND_VERBS = [EXECUTE];

const FILE_ARG_KEYS = ['file_path', 'filePath', 'path', 'file', 'filename', 'file_name', 'target_file'];
const QUERY_ARG_KEYS = ['query', 'search_query', 'pattern', 'keyword', 'q'];
const COMMAND_ARG_KEYS = ['command', 'cmd', 'script', 'code'];
const URL_ARG_KEYS = ['url', 'uri', 'link'];

/** Infers a goal from the tool's name and arguments. */
export function inferApprovalGoal(toolName: string | undefined, text: string | undefined): string | undefined {
  if (!text) return undefined;
  const args = extractArgMap(text);
  const stated = extractCallGoalFromRecord(args);
  if (stated) return stated;

  // An unknown tool gives an empty verb, which is in none of the verb lists, so the call falls
  // through to the last return.
  const verb = verbOf(toolName?.trim() || toolNameFromQuestion(text)) ?? '';
  // Parsed arguments come first. The search in the raw text finds values when the JSON as a whole
  // can't be parsed.
  const argument = (keys: string[]) => firstArg(args, keys) ?? extractQuotedField(text, keys);
  // Keeps the last path segment, for either kind of slash: "Read-File" with "/a/b.txt" gives "读取
  // b.txt". A path that ends in a slash leaves an empty string, which counts as no file.
  const file = argument(FILE_ARG_KEYS)?.split(/[/\\]/).at(-1);
  const query = argument(QUERY_ARG_KEYS);
  const command = argument(COMMAND_ARG_KEYS);
  const url = argument(URL_ARG_KEYS);
  if (FILE_VERBS.includes(verb) && file) return `${verb} ${file}`;
  if (QUERY_VERBS.includes(verb) && query) return `${verb} “${oneLine(query)}”`;
  if (verb === FETCH && url) return `${verb} ${oneLine(url)}`;
  if (COMMAND_VERBS.includes(verb) && command) return `${verb} ${oneLine(command)}`;
  // Without a matching pair of verb and argument, the bare file name or query has to do. A command
  // or URL is not used here.
  return file || (query && oneLine(query)) || undefined;
}

/**
 * Marks text that is a prompt or structured data and not a command: Markdown bold, a fence or a
 * bracket at the start, or the wording of an approval prompt anywhere.
 */
const NO_COMMAND = /^(?:\*\*|```|\[|\{)|需要授权|请确认|允许该操作|权限审批|工具\s*`/;

/** Infers a goal from text that is a bare command line. */
export function inferDirectCommandGoal(toolName: string | undefined, text: string | undefined): string | undefined {
  const command = text?.trim();
  // An undefined tool name, or a nonempty one that the map lacks, passes as a command runner. A
  // known tool with another verb, such as read_file, gives no goal here.
  if (!command || NO_COMMAND.test(command) || (verbOf(toolName) ?? EXECUTE) !== EXECUTE) return undefined;
  return `${EXECUTE} ${oneLine(command)}`;
}

/** Extracts the JSON arguments of a tool call from text. Returns an empty object if there are none. */
function extractArgMap(text: string): Fields {
  for (const body of fencedBlocks(text)) {
    const args = parseRecord(body);
    if (args) return args;
  }
  // Spans from the first opening brace to the last closing one, so prose around a single object is
  // cut off.
  return parseRecord(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)) ?? {};
}

/** Returns the string value of the first key found, even if the surrounding JSON is truncated. */
function extractQuotedField(text: string, keys: string[]): string | undefined {
  const normalized = normalizeApprovalText(text);
  for (const key of keys) {
    // The value needs its own closing quote, but nothing after it has to be valid: {"path":
    // "/a/b.txt", "content": "abc still gives the path. Keys go into the pattern unescaped, so
    // they must not contain regex characters.
    const field = new RegExp(`["']${key}["']\\s*:\\s*"((?:\\\\.|[^"\\\\])*)"`, 'is').exec(normalized);
    const value = unescapeJsonString(field?.[1] ?? '').trim();
    if (value) return value;
  }
  return undefined;
}

function extractCallGoalFromRecord(record: Fields | undefined): string | undefined {
  return record && firstArg(record, ['call_goal', 'callGoal']);
}

function firstArg(args: Fields, keys: string[]): string | undefined {
  for (const key of keys) {
    const value = args[key];
    // A blank string or a value of another type does not end the search; the next key is tried.
    if (typeof value === 'string' && value.trim()) return value.trim();
  }
  return undefined;
}

function fencedBlocks(text: string): string[] {
  // matchAll works on a copy of the pattern, so the shared global regex carries no position from
  // one call to the next.
  return Array.from(text.matchAll(FENCED_BLOCK), ([, body = '']) => body.trim()).filter(Boolean);
}

function parseRecord(text: string): Fields | undefined {
  const value = parseJson(text);
  return isFields(value) ? value : undefined;
}

/**
 * Spaces and hyphens become underscores, so "Run Command" and "run-command" both find run_command.
 */
function verbOf(toolName: string | undefined): string | undefined {
  return (
    toolName &&
    VERB_BY_TOOL.get(
      toolName
        .trim()
        .toLowerCase()
        .replace(/[\s-]+/g, '_'),
    )
  );
}

/** The agent's approval prompts put the tool name in backticks. */
function toolNameFromQuestion(text: string): string | undefined {
  return /工具\s*`([^`]+)`/.exec(text)?.[1]?.trim();
}

/** Removes the zero-width characters that models sometimes emit. */
function normalizeApprovalText(text: string): string {
  return text.replace(/[\u200b\ufeff]/g, '');
}

function cleanGoal(captured: string): string {
  // Decoding comes before trimming, so that escaped quotes around the goal are removed too.
  return unescapeJsonString(captured).replace(/^[\s"'`]+|[\s"'`]+$/g, '');
}

const ESCAPED: Record<string, string> = { n: '\n', r: '\r', t: '\t', b: '\b', f: '\f' };

function unescapeJsonString(text: string): string {
  // A single pass handles each escape once: an escaped backslash followed by n stays a backslash
  // and an n. An unknown escape gives the character itself, which also covers quotes and slashes.
  // The two halves of a surrogate pair are decoded one by one and join up again.
  return text.replace(/\\(?:u([0-9a-f]{4})|(.))/gis, (_, code?: string, mark = '') =>
    code ? String.fromCharCode(parseInt(code, 16)) : (ESCAPED[mark] ?? mark),
  );
}

function oneLine(text: string): string {
  return text.trim().replace(/\s+/g, ' ');
}

function isClippedText(text: string): boolean {
  // Looks at the very end, so the text must already be trimmed.
  return /(?:…|\.{3})$/.test(text);
}
