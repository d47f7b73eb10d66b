import { lstatSync, mkdirSync, readFileSync } from 'node:fs';
import { homedir, userInfo } from 'node:os';
import { join } from 'node:path';
import { channelName } from '../channel-name.ts';

export interface Folders {
  appData: string;
  documents: string;
  /** Keys are stored separately from the data that they encrypt. */
  keys: string;
  trash: string;
}

/** Uses `root` for everything if given, otherwise the XDG directories. */
export function findFolders(root: string | undefined, env: NodeJS.ProcessEnv): Folders {
  if (root)
    return { appData: root, documents: join(root, 'Documents'), keys: join(root, 'keys'), trash: join(root, 'Trash') };
  const home = homedir();
  const config = env.XDG_CONFIG_HOME || join(home, '.config');
  const data = env.XDG_DATA_HOME || join(home, '.local', 'share');
  return {
    appData: config,
    documents: documentsFolder(config, home),
    keys: join(data, 'pelvoDevu'),
    trash: join(data, 'Trash'),
  };
}

function documentsFolder(config: string, home: string): string {
  try {
    const settings = readFileSync(join(config, 'user-dirs.dirs'), 'utf8');
    const folder = /^XDG_DOCUMENTS_DIR="(.+)"$/m.exec(settings)?.[1]?.replace('$HOME', home);
    if (folder) return folder;
  } catch {
    // The file doesn't exist on systems without a desktop.
  }
  return join(home, 'Documents');
}

// Long socket paths are silently truncated, which could make two of them collide.
const MAX_RUNTIME_FOLDER = 60;

/** Returns the socket path for a key, in a folder that only the current user can access. */
export function socketPath(key: string, root: string | undefined, env: NodeJS.ProcessEnv): string {
  const runtime = env.XDG_RUNTIME_DIR;
  const folder =
    runtime && runtime.length <= MAX_RUNTIME_FOLDER ? join(runtime, 'pelvodevu') : `/tmp/pelvodevu-${userInfo().uid}`;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const { uid, mode } = lstatSync(folder);
  if (uid !== userInfo().uid || (mode & 0o077) !== 0) throw new Error(`${folder} is open to other users`);
  return join(folder, `${channelName(key, root)}.sock`);
}
