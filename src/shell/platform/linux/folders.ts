import { lstatSync, mkdirSync, readFileSync } from 'node:fs';
import { homedir, userInfo } from 'node:os';
import { join } from 'node:path';
import { channelName } from '../channel-name.ts';

export interface Folders {
  appData: string;
  documents: string;
  /** Keys lie apart from the data that they seal. */
  keys: string;
}

/** Everything lies inside `root` when one is given, else where the desktop's rules put it. */
export function findFolders(root: string | undefined, env: NodeJS.ProcessEnv): Folders {
  if (root) return { appData: root, documents: join(root, 'Documents'), keys: join(root, 'keys') };
  const home = homedir();
  const config = env.XDG_CONFIG_HOME || join(home, '.config');
  const data = env.XDG_DATA_HOME || join(home, '.local', 'share');
  return { appData: config, documents: documentsFolder(config, home), keys: join(data, 'pelvoDevu') };
}

function documentsFolder(config: string, home: string): string {
  try {
    const settings = readFileSync(join(config, 'user-dirs.dirs'), 'utf8');
    const folder = /^XDG_DOCUMENTS_DIR="(.+)"$/m.exec(settings)?.[1]?.replace('$HOME', home);
    if (folder) return folder;
  } catch {
    // No such file on a system without a desktop.
  }
  return join(home, 'Documents');
}

// Longer socket paths are cut without an error, so that two different ones may meet.
const MAX_RUNTIME_FOLDER = 60;

/** The socket file for a key, in a folder that only this user may enter. */
export function socketPath(key: string, root: string | undefined, env: NodeJS.ProcessEnv): string {
  const runtime = env.XDG_RUNTIME_DIR;
  const folder =
    runtime && runtime.length <= MAX_RUNTIME_FOLDER ? join(runtime, 'pelvodevu') : `/tmp/pelvodevu-${userInfo().uid}`;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const { uid, mode } = lstatSync(folder);
  if (uid !== userInfo().uid || (mode & 0o077) !== 0) throw new Error(`${folder} is open to other users`);
  return join(folder, `${channelName(key, root)}.sock`);
}
