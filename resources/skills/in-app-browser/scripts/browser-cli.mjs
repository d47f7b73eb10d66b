// A command-line client of the browser's tool server. It prints a snapshot as lines and any other reply as JSON. No
// output is longer than about 10 KB.
import { writeFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { call, findConversation, main, parse, readOptions, refuseUnknown } from '../../tool-client.mjs';

const SERVER = 'ZARN_DOCK_API_BASE';
const TARGET = ['ref', 'x', 'y'];
const ACTIONS = {
  click: [...TARGET, 'doubleClick'],
  hover: TARGET,
  type: [...TARGET, 'text', 'append'],
  press: ['key'],
  scroll: ['ref', 'deltaX', 'deltaY'],
  select: ['ref', 'value'],
  check: ['ref', 'checked'],
};
/** The server ignores any other parameter, so that a misspelt one would seem to work. */
const PARAMETERS = {
  health: [],
  tabs: [],
  open: ['url'],
  navigate: ['url', 'waitUntil'],
  state: [],
  snapshot: ['max', 'selectors'],
  text: ['ref', 'selector', 'from', 'maxChars'],
  'element-info': ['x', 'y'],
  screenshot: ['out'],
  wait: ['selector', 'text', 'timeoutMs'],
  ...ACTIONS,
};
const NUMBERS = ['x', 'y', 'deltaX', 'deltaY', 'max', 'from', 'maxChars', 'timeoutMs'];
const FLAGS = ['doubleClick', 'append', 'checked', 'selectors'];
const MAX_LIST_BYTES = 9500;
const MAX_TEXT = 3000;
const USAGE = `用法：browser-cli ${Object.keys(PARAMETERS).join('|')} [--tab 页签] [--conversation 任务] [--args-file 文件] [--参数 值]…`;

function convert([name, value]) {
  if (NUMBERS.includes(name)) return [name, Number(value)];
  if (!FLAGS.includes(name)) return [name, value];
  if (!['true', 'false'].includes(String(value))) throw new Error(`--${name} 只能是 true 或 false`);
  return [name, String(value) === 'true'];
}

const shorten = (text, length) => (text.length > length ? `${text.slice(0, length)}…` : text);

/** Describes an element by its ref, role, name, state and value. */
function toLine(element, withSelector) {
  const {
    ref,
    tag,
    role,
    name = '',
    near,
    icon,
    text = '',
    disabled,
    checked,
    selected,
    expanded,
    focused,
    invalid,
    suggestions,
  } = element;
  const content = element.value ?? (role === 'textbox' ? text : '');
  const value = element.shown ?? (checked === undefined ? content : '');
  const states = [
    disabled && 'disabled',
    checked !== undefined && (checked ? 'checked' : 'unchecked'),
    selected && 'selected',
    expanded !== undefined && (expanded ? 'expanded' : 'collapsed'),
  ].filter(Boolean);
  return [
    `${ref} ${role ?? tag} "${shorten(name, 60)}"`,
    near && `（${near}）`,
    icon && `<${icon}>`,
    states.length > 0 && `[${states.join(' ')}]`,
    focused && '[focused]',
    value && value !== name && `= ${shorten(value.replace(/\s+/g, ' '), 60)}`,
    tag === 'select' && `可选：${shorten(text, 60)}`,
    suggestions && `建议：${shorten(suggestions, 60)}`,
    invalid && `（不能提交：${invalid}）`,
    withSelector && element.selector,
  ]
    .filter(Boolean)
    .join(' ');
}

/** Lists what can be used at once before what has to be scrolled to or uncovered. */
function toList({ title, url, notice, elements, truncated }, withSelectors) {
  const names = new Set(elements.filter(({ tag }) => tag !== 'label').map(({ name }) => name));
  const isDouble = ({ tag, name, checked }) => tag === 'label' && checked === undefined && names.has(name);
  const useful = elements.filter(
    (element) => (!element.container || /dialog/.test(element.role)) && !isDouble(element),
  );
  const isReady = ({ inViewport, covered }) => inViewport && !covered;
  const [ready, others] = [useful.filter(isReady), useful.filter((element) => !isReady(element))];
  const head = [title, shorten(url, 200), notice].filter(Boolean);
  const lines = [...head, ...ready.map((element) => toLine(element, withSelectors))];
  if (others.length > 0)
    lines.push('--- 在视野外或被挡住 ---', ...others.map((element) => toLine(element, withSelectors)));
  let bytes = 0;
  const shown = lines.filter((line) => (bytes += Buffer.byteLength(line) + 1) <= MAX_LIST_BYTES);
  if (truncated || shown.length < lines.length) shown.push('--- 还有更多，滚动后再 snapshot ---');
  return shown.join('\n');
}

async function readText(owner, { from = 0, maxChars = MAX_TEXT, ...args }) {
  const reply = await call(SERVER, '/browser/text', { ...args, maxChars: from + maxChars }, owner);
  return reply.ok ? { ...reply, text: reply.text.slice(from, from + maxChars) } : reply;
}

await main(async (argv) => {
  const { words, options } = parse(argv, 1);
  const [command] = words;
  if (!Object.hasOwn(PARAMETERS, command)) throw new Error(USAGE);
  const { tabId, conversation, args: given } = await readOptions(options);
  refuseUnknown(given, PARAMETERS[command]);
  const { out = 'screenshot.png', selectors, ...args } = Object.fromEntries(Object.entries(given).map(convert));
  if (command === 'health') return call(SERVER, '/browser/health');
  const found = await findConversation('browser-cli', tabId, conversation);
  if (found.error) return found;
  const owner = found.conversationId;
  if (command === 'tabs') return call(SERVER, '/browser/tabs', undefined, owner);
  if (Object.hasOwn(ACTIONS, command)) {
    return call(SERVER, '/browser/act', { tabId, action: { ...args, action: command } }, owner);
  }
  if (command === 'text') return readText(owner, { tabId, ...args });
  const reply = await call(SERVER, `/browser/${command}`, { tabId, ...args }, owner);
  if (reply.snapshot) return toList(reply.snapshot, selectors);
  if (!reply.image) return reply;
  await writeFile(out, Buffer.from(reply.image.base64, 'base64'));
  return { ok: true, path: resolve(out) };
});
