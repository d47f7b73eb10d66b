// A command-line client of the cloud drive's tool server.
import { existsSync } from 'node:fs';
import { resolve, sep } from 'node:path';
import { call, main, parse, refuseUnknown } from '../../tool-client.mjs';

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

function toFile(value) {
  const path = absolute(value);
  if (existsSync(path)) return path;
  throw new Error(`没有这个文件：${path}`);
}

function toFlag(value) {
  if (['true', 'false'].includes(value)) return value === 'true';
  throw new Error('--overwrite 只能是 true 或 false');
}

/** The server would say that a folder of this id has been deleted. */
function toId(value) {
  if (!/[\s\u4e00-\u9fff]/.test(value)) return value;
  throw new Error(`“${value}”是名字，这里要用 id。先用 find 或 list 拿到`);
}

const IDS = ['fileId', 'folderId', 'parentId', 'addParentFolder', 'removeParentFolder'];
const READERS = {
  localPath: toFile,
  destPath: absolute,
  overwrite: toFlag,
  ...Object.fromEntries(IDS.map((name) => [name, toId])),
};

await main(async (argv) => {
  const { words, options } = parse(argv, 1);
  const [operation] = words;
  if (!Object.hasOwn(PARAMETERS, operation)) throw new Error(USAGE);
  refuseUnknown(options, PARAMETERS[operation]);
  for (const [name, value] of Object.entries(options)) options[name] = READERS[name]?.(value) ?? value;
  if (options.cursor && !options.folderId)
    throw new Error('用 --cursor 继续列出时，也要给出同一个 --folderId（根目录是 root）');
  return call('ZARN_DRIVE_API_BASE', `/drive/${operation}`, operation === 'space' ? undefined : options);
});
