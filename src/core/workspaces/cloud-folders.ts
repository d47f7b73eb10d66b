import { lstat, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { StateFile } from '#core/base';
import { errorCode } from '#shared/lib/errors';
import { isFields, textOf } from '#shared/lib/fields';
import { type FolderRules, formatTaskFolder } from './paths.ts';

const CLOUD_DEFAULT_WORKSPACE_MAP_FILE = 'cloud-default-workspace-map.json';
const MAX_CANDIDATES = 60;

const FORMAT = {
  initial: (): ReadonlyMap<string, string> => new Map(),
  parse: parseFolders,
  serialize: (folders: ReadonlyMap<string, string>) => JSON.stringify(Object.fromEntries(folders), null, 2),
};

/** Persistent map from cloud conversations to their local folders. */
export class CloudFolders {
  readonly #file: StateFile<ReadonlyMap<string, string>>;
  readonly #folders: FolderRules;

  constructor(registryDir: string, folders: FolderRules) {
    this.#file = new StateFile(join(registryDir, CLOUD_DEFAULT_WORKSPACE_MAP_FILE), FORMAT);
    this.#folders = folders;
  }

  async ensure(conversationKey: string, ensureRoot: () => Promise<string>): Promise<string> {
    const key = conversationKey.trim();
    if (!key) throw new Error('缺少云端会话标识');
    const folders = await this.#file.change(async (known) => {
      const folder = known.get(key) ?? (await this.#findFree(await ensureRoot(), [...known.values()]));
      await mkdir(folder, { recursive: true });
      return known.has(key) ? known : new Map(known).set(key, folder);
    });
    return folders.get(key)!;
  }

  async list(): Promise<string[]> {
    return [...(await this.#file.read()).values()];
  }

  /** Folders are named by timestamp. If a name is taken, tries the next second. */
  async #findFree(root: string, taken: string[]): Promise<string> {
    const now = Date.now();
    for (let second = 0; second < MAX_CANDIDATES; second += 1) {
      const folder = this.#folders.path.join(root, formatTaskFolder(now + second * 1000));
      if (taken.some((other) => this.#folders.same(other, folder))) continue;
      try {
        await lstat(folder);
      } catch (error) {
        if (errorCode(error) === 'ENOENT') return folder;
        throw error;
      }
    }
    throw new Error('云端默认目录分配失败：时间戳目录均被占用');
  }
}

function parseFolders(stored: unknown): Map<string, string> | undefined {
  if (!isFields(stored)) return undefined;
  const folders = Object.entries(stored).map(([key, path]) => [key, textOf(path)] as const);
  return new Map(folders.filter((entry): entry is [string, string] => entry[1] !== undefined));
}
