// A command-line client of the cloud drive's tool server. It prints the reply as JSON, and exits with 1 on a failure.
import { request } from 'node:http';
import { resolve, sep } from 'node:path';
import { json } from 'node:stream/consumers';

/** The server ignores any other parameter, which would put a file into the wrong folder. */
const PARAMETERS = {
  list: ['folderId', 'cursor'],
  find: ['name', 'parentId'],
  mkdir: ['name', 'parentId'],
  upload: ['localPath', 'name', 'parentId', 'dirName', 'overwrite'],
  download: ['fileId', 'destPath', 'name', 'size'],
  rename: ['fileId', 'newName'],
  move: ['fileId', 'addParentFolder', 'removeParentFolder'],
  space: [],
};
const USAGE = `用法：drive-cli ${Object.keys(PARAMETERS).join('|')} [--参数 值]…`;

/** The server has another working directory. A slash at the end says that the path is a folder. */
const absolute = (path) => resolve(path) + (/[\\/]$/.test(path) ? sep : '');

function toFlag(value) {
  if (['true', 'false'].includes(value)) return value === 'true';
  throw new Error('--overwrite 只能是 true 或 false');
}

const READERS = { localPath: absolute, destPath: absolute, overwrite: toFlag };

/** Every option takes a value, which may itself start with a dash. */
function parseOptions(argv) {
  const options = {};
  while (argv.length > 0) {
    const [word, value] = argv.splice(0, 2);
    const name = word.slice(2);
    if (!word.startsWith('--') || value === undefined) throw new Error(USAGE);
    options[name] = Object.hasOwn(READERS, name) ? READERS[name](value) : value;
  }
  return options;
}

async function run([operation, ...rest]) {
  if (!Object.hasOwn(PARAMETERS, operation)) throw new Error(USAGE);
  const options = parseOptions(rest);
  const known = PARAMETERS[operation];
  const unknown = Object.keys(options).filter((name) => !known.includes(name));
  if (unknown.length > 0) throw new Error(`没有参数 ${unknown.join('、')}。这个操作的参数是 ${known.join('、')}`);
  if (options.cursor && !options.folderId)
    throw new Error('用 --cursor 继续列出时，也要给出同一个 --folderId（根目录是 root）');
  const { ZARN_DRIVE_API_BASE: base, ZARN_SKILL_TOKEN: token } = process.env;
  if (!base || !token) throw new Error('云空间只能在 PelvoDevu 的本地任务中使用');
  const [method, body] = operation === 'space' ? ['GET'] : ['POST', JSON.stringify(options)];
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
  return new Promise((resolveReply, reject) => {
    // An agent of its own keeps the token away from a proxy that the environment names.
    request(`${base}/drive/${operation}`, { method, headers, agent: false }, (response) => resolveReply(json(response)))
      .on('error', reject)
      .end(body);
  });
}

const reply = await run(process.argv.slice(2)).catch(({ message }) => ({ error: { code: 'CLIENT_ERROR', message } }));
console.log(JSON.stringify(reply));
process.exitCode = reply.error ? 1 : 0;
