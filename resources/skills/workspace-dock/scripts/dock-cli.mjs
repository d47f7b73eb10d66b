// A command-line client of the dock's tool server. It prints the reply as JSON, and exits with 1 on a failure.
import { readFile } from 'node:fs/promises';
import { request } from 'node:http';
import { json } from 'node:stream/consumers';

const USAGE =
  '用法：dock-cli state | help | <surface> <command> [--tab 页签] [--conversation 任务] [--args-file 文件] [--参数 值]…';

/** Every option takes a value, which may itself start with a dash. */
function parse(argv) {
  const words = [];
  const options = {};
  while (argv.length > 0) {
    const word = argv.shift();
    if (!word.startsWith('--')) words.push(word);
    else if (argv.length > 0) options[word.slice(2)] = argv.shift();
    else throw new Error(USAGE);
  }
  return { words, options };
}

/** No shell turns these two characters into a line break, so they would end up in the document. */
function refuseEscapes(options) {
  const name = ['text', 'expected', 'value'].find((each) => options[each]?.includes('\\n'));
  if (name) throw new Error(`--${name} 里的 \\n 不会换行。有换行的文字请写成 JSON 文件，用 --args-file 传入`);
}

function post(path, body, conversation) {
  const { ZARN_DOCK_API_BASE: base, ZARN_SKILL_TOKEN: token } = process.env;
  if (!base || !token) throw new Error('工作台只能在 PelvoDevu 的本地任务中使用');
  const headers = {
    authorization: `Bearer ${token}`,
    'content-type': 'application/json',
    ...(conversation && { 'x-zarn-conversation': conversation }),
  };
  return new Promise((resolve, reject) => {
    // An agent of its own keeps the token away from a proxy that the environment names.
    request(base + path, { method: 'POST', headers, agent: false }, (response) => resolve(json(response)))
      .on('error', reject)
      .end(JSON.stringify(body));
  });
}

async function run() {
  const { words, options } = parse(process.argv.slice(2));
  const { tab: tabId, conversation, 'args-file': file, ...given } = options;
  refuseEscapes(given);
  const [surface, command] = words;
  const isListing = words.length === 1 && ['help', 'state'].includes(surface);
  if (!isListing && words.length !== 2) throw new Error(USAGE);
  if (['tab', 'editor'].includes(surface) && !tabId) throw new Error('缺少 --tab。用 dock-cli state 查看页签');

  // While other tasks run too, the tab, this task's folder or the command tells which one is calling.
  const caller = { tabId, folder: process.cwd(), command: ['dock-cli', ...process.argv.slice(2)] };
  const found = conversation ? { ok: true, conversationId: conversation } : await post('/dock/conversation', caller);
  if (!found.ok) return found;
  if (isListing) return post(`/dock/${surface}`, {}, found.conversationId);
  // Trimming drops the byte order mark that Windows tools write.
  const args = { ...(file && JSON.parse((await readFile(file, 'utf8')).trim())), ...given };
  return post('/dock/execute', { surface, command, tabId, args }, found.conversationId);
}

const reply = await run().catch(({ message }) => ({ ok: false, error: { code: 'CLIENT_ERROR', message } }));
console.log(JSON.stringify(reply));
process.exitCode = reply.ok ? 0 : 1;
