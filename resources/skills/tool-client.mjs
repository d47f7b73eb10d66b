// What the skills' command-line clients have in common. The build puts it into each of them, because every skill is
// installed on its own.
import { readFile } from 'node:fs/promises';
import { request } from 'node:http';
import { resolve } from 'node:path';
import { json } from 'node:stream/consumers';

/** Splits a command line into words and options. Every option takes a value, which may itself start with a dash. */
export function parse(argv, maxWords) {
  const words = [];
  const options = {};
  const rest = [...argv];
  while (rest.length > 0) {
    const word = rest.shift();
    const [, name, value] = /^--([\w-]+)(?:=(.*))?$/s.exec(word) ?? [];
    if (!name) words.push(word);
    // A shell takes an unquoted "#" for the beginning of a comment.
    else if (value === undefined && rest.length === 0) throw new Error(`${word} 没有值。含有 # 或空格的值要加引号`);
    else options[name] = value ?? rest.shift();
  }
  const extra = words[maxWords];
  if (extra !== undefined) throw new Error(`多出“${extra}”。值要写在 --参数 后面，含有空格时加引号`);
  return { words, options };
}

export function refuseUnknown(options, known) {
  const unknown = Object.keys(options).filter((name) => !known.includes(name));
  if (unknown.length === 0) return;
  const others = known.length > 0 ? `这个操作的参数是 ${known.join('、')}` : '这个操作没有参数';
  throw new Error(`没有参数 ${unknown.join('、')}。${others}`);
}

/** No shell turns these two characters into a line break, so they would end up in the text. A path may contain them. */
function refuseEscapes(options) {
  const withoutPaths = (text) => text.replace(/(?<![a-z])[a-z]:\\\S*|\\\\\S+/gi, '');
  const isBroken = (text = '') => /\\n(?!\w)/.test(text) || withoutPaths(text).includes('\\n');
  const name = ['text', 'expected', 'value'].find((each) => isBroken(options[each]));
  if (name) throw new Error(`--${name} 里的 \\n 不会换行。有换行的文字请写成 JSON 文件，用 --args-file 传入`);
}

async function readArguments(file) {
  const text = await readFile(file, 'utf8').catch(() => {
    throw new Error(`读不到参数文件：${resolve(file)}`);
  });
  try {
    // Trimming drops the byte order mark that Windows tools write.
    return JSON.parse(text.trim());
  } catch ({ message }) {
    throw new Error(`参数文件不是合法的 JSON（反斜杠要写成两个）：${message}`);
  }
}

/** Returns the tab and the task that are meant, and the command's own arguments. All may come from a file. */
export async function readOptions({ 'args-file': file, ...given }) {
  refuseEscapes(given);
  const options = { ...(file && (await readArguments(file))), ...given };
  // A note only makes the command differ from the same one of another task.
  const { tab, tabId = tab, conversation, note: _note, ...args } = options;
  return { tabId, conversation, args };
}

/** Sends a request to a tool server, whose address is in the environment: a POST if there is a body. */
export function call(server, path, body, conversation) {
  const { [server]: base, ZARN_SKILL_TOKEN: token } = process.env;
  if (!base || !token) throw new Error('这个技能只能在 PelvoDevu 的本地任务中使用');
  const headers = {
    authorization: `Bearer ${token}`,
    'content-type': 'application/json',
    ...(conversation && { 'x-zarn-conversation': conversation }),
  };
  return new Promise((resolveReply, reject) => {
    // An agent of its own keeps the token away from a proxy that the environment names.
    request(base + path, { method: body ? 'POST' : 'GET', headers, agent: false }, (reply) => resolveReply(json(reply)))
      .on('error', reject)
      .end(JSON.stringify(body));
  });
}

/** While other tasks run too, the tab, this task's folder or the command tells which one is calling. */
export async function findConversation(program, tabId, conversation) {
  if (conversation) return { ok: true, conversationId: conversation };
  const command = [program, ...process.argv.slice(2)];
  return call('ZARN_DOCK_API_BASE', '/dock/conversation', { tabId, folder: process.cwd(), command });
}

/** Prints the reply of a command, and exits with 1 on a failure. */
export async function main(run) {
  const fail = ({ message }) => ({ ok: false, error: { code: 'CLIENT_ERROR', message } });
  const reply = await run(process.argv.slice(2)).catch(fail);
  console.log(typeof reply === 'string' ? reply : JSON.stringify(reply));
  process.exitCode = reply.error ? 1 : 0;
}
