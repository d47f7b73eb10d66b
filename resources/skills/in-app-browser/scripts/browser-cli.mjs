// A command-line client of the browser's tool server. It prints a snapshot as lines and any other reply as JSON, and
// exits with 1 on a failure. No output is longer than about 10 KB.
import { readFile, writeFile } from 'node:fs/promises';
import { request } from 'node:http';
import { resolve as resolvePath } from 'node:path';
import { json } from 'node:stream/consumers';

const ROUTES = [
  'health',
  'tabs',
  'open',
  'navigate',
  'state',
  'snapshot',
  'text',
  'element-info',
  'screenshot',
  'wait',
];
const ACTIONS = ['click', 'hover', 'type', 'press', 'scroll', 'select', 'check'];
const COMMANDS = [...ROUTES, ...ACTIONS];
const NUMBERS = ['x', 'y', 'deltaX', 'deltaY', 'max', 'from', 'maxChars', 'timeoutMs'];
const FLAGS = ['doubleClick', 'append', 'checked', 'selectors'];
const MAX_LIST_BYTES = 9500;
const MAX_TEXT = 3000;
const USAGE = `用法：browser-cli ${COMMANDS.join('|')} [--tab 页签] [--conversation 任务] [--args-file 文件] [--参数 值]…`;

/** Every option takes a value, which may itself start with a dash. */
function parseOptions(argv) {
  const options = {};
  while (argv.length > 0) {
    const [word, value] = argv.splice(0, 2);
    const name = word.slice(2);
    if (!word.startsWith('--') || value === undefined) throw new Error(USAGE);
    if (FLAGS.includes(name) && !['true', 'false'].includes(value)) throw new Error(`${word} 只能是 true 或 false`);
    options[name] = NUMBERS.includes(name) ? Number(value) : FLAGS.includes(name) ? value === 'true' : value;
  }
  return options;
}

function call(path, conversation, body) {
  const { ZARN_DOCK_API_BASE: base, ZARN_SKILL_TOKEN: token } = process.env;
  if (!base || !token) throw new Error('内置浏览器只能在 PelvoDevu 的本地任务中使用');
  const headers = {
    authorization: `Bearer ${token}`,
    'content-type': 'application/json',
    ...(conversation && { 'x-zarn-conversation': conversation }),
  };
  return new Promise((resolve, reject) => {
    // An agent of its own keeps the token away from a proxy that the environment names.
    const options = { method: body ? 'POST' : 'GET', headers, agent: false };
    request(base + path, options, (response) => resolve(json(response)))
      .on('error', reject)
      .end(JSON.stringify(body));
  });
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
  const reply = await call('/browser/text', owner, { ...args, maxChars: from + maxChars });
  return reply.ok ? { ...reply, text: reply.text.slice(from, from + maxChars) } : reply;
}

async function run([command, ...rest]) {
  if (!COMMANDS.includes(command)) throw new Error(USAGE);
  const options = parseOptions(rest);
  const { tab: tabId, conversation, 'args-file': file, out = 'screenshot.png', selectors, ...given } = options;
  // Trimming drops the byte order mark that Windows tools write.
  const args = { ...(file && JSON.parse((await readFile(file, 'utf8')).trim())), ...given };
  if (command === 'health') return call('/browser/health');
  // While other tasks run too, the tab, this task's folder or the command tells which one is calling.
  const caller = { tabId, folder: process.cwd(), command: ['browser-cli', ...process.argv.slice(2)] };
  const found = conversation ? { conversationId: conversation } : await call('/dock/conversation', undefined, caller);
  if (found.error) return found;
  const owner = found.conversationId;
  if (command === 'tabs') return call('/browser/tabs', owner);
  if (ACTIONS.includes(command)) return call('/browser/act', owner, { tabId, action: { ...args, action: command } });
  if (command === 'text') return readText(owner, { tabId, ...args });
  const reply = await call(`/browser/${command}`, owner, { tabId, ...args });
  if (reply.snapshot) return toList(reply.snapshot, selectors);
  if (!reply.image) return reply;
  await writeFile(out, Buffer.from(reply.image.base64, 'base64'));
  return { ok: true, path: resolvePath(out) };
}

const reply = await run(process.argv.slice(2)).catch(({ message }) => ({ error: { code: 'CLIENT_ERROR', message } }));
console.log(typeof reply === 'string' ? reply : JSON.stringify(reply));
process.exitCode = reply.error ? 1 : 0;
