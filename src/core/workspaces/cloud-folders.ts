import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { StateFile } from '#core/base';
import { isFields, textOf } from '#shared/lib/fields';
import type { FolderRules } from './paths.ts';
import { createTaskFolder } from './task-folder.ts';

const CLOUD_DEFAULT_WORKSPACE_MAP_FILE = 'cloud-default-workspace-map.json';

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

  get path(): string {
    return this.#file.path;
  }

  /** `follow` returns where a known folder is now. */
  async ensure(
    conversationKey: string,
    ensureRoot: () => Promise<string>,
    follow: (folder: string) => Promise<string>,
  ): Promise<string> {
    const key = conversationKey.trim();
    if (!key) throw new Error('缺少云端会话标识');
    const folders = await this.#file.change(async (known) => {
      const former = known.get(key);
      const create = async () => createTaskFolder(await ensureRoot(), this.#folders, [...known.values()]);
      const folder = await (former ? follow(former) : create());
      await mkdir(folder, { recursive: true });
      return folder === former ? known : new Map(known).set(key, folder);
    });
    return folders.get(key)!;
  }

  async list(): Promise<string[]> {
    return [...(await this.#file.read()).values()];
  }

  close(): Promise<void> {
    return this.#file.close();
  }
}

function parseFolders(stored: unknown): Map<string, string> | undefined {
  if (!isFields(stored)) return undefined;
  const folders = Object.entries(stored).map(([key, path]) => [key, textOf(path)] as const);
  return new Map(folders.filter((entry): entry is [string, string] => entry[1] !== undefined));
}
