// A command-line client of the browser's tool server. It prints the reply as JSON, and exits with 1 on a failure.
import { readFile, writeFile } from 'node:fs/promises';
import { request } from 'node:http';
import { resolve as resolvePath } from 'node:path';
import { json } from 'node:stream/consumers';

const LISTINGS = ['health', 'tabs'];
const ROUTES = ['open', 'navigate', 'state', 'snapshot', 'text', 'element-info', 'screenshot', 'wait'];
const ACTIONS = ['click', 'hover', 'type', 'press', 'scroll', 'select', 'check'];
const COMMANDS = [...LISTINGS, ...ROUTES, ...ACTIONS];
const NUMBERS = ['x', 'y', 'deltaX', 'deltaY', 'max', 'maxChars', 'timeoutMs'];
const FLAGS = ['doubleClick', 'append', 'checked'];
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

async function run([command, ...rest]) {
  if (!COMMANDS.includes(command)) throw new Error(USAGE);
  const { tab: tabId, conversation, 'args-file': file, out = 'screenshot.png', ...given } = parseOptions(rest);
  // Trimming drops the byte order mark that Windows tools write.
  const args = { ...(file && JSON.parse((await readFile(file, 'utf8')).trim())), ...given };
  if (LISTINGS.includes(command)) return call(`/browser/${command}`, conversation);
  // While other tasks run too, only the tab tells which one is calling.
  const owner = conversation ?? (tabId && (await call('/dock/conversation', undefined, { tabId })).conversationId);
  if (ACTIONS.includes(command)) return call('/browser/act', owner, { tabId, action: { ...args, action: command } });
  const reply = await call(`/browser/${command}`, owner, { tabId, ...args });
  if (!reply.image) return reply;
  await writeFile(out, Buffer.from(reply.image.base64, 'base64'));
  return { ok: true, path: resolvePath(out) };
}

const reply = await run(process.argv.slice(2)).catch(({ message }) => ({ error: { code: 'CLIENT_ERROR', message } }));
console.log(JSON.stringify(reply));
process.exitCode = reply.ok ? 0 : 1;
