import { stat } from 'node:fs';
import { promisify } from 'node:util';
import { isDriveAnswering, requireDrive } from '#core/base';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { describeStats } from '../browse/folder-page.ts';
import { scan } from '../browse/search.ts';
import type { FolderRules } from '../paths.ts';
import { resolveDirectPreviewPath, resolveWorkspaceFilePath } from '../resolve-path.ts';
import { isRemoteUrl } from './declared.ts';

export interface LocalFile {
  path: string;
  size: number;
  modifiedAt: string | null;
}

/** A local copy of a file from a cloud conversation. */
export interface KnownCopy {
  path: string;
  url?: string;
  conversationId?: string;
}

/** Access to the local data of cloud conversations. */
export interface CloudFiles {
  /** Resolves to false while the list of cloud conversations may be incomplete. */
  waitUntilConversationDataReady(): Promise<boolean>;
  locateCloudFile(conversationId: string, url: string): Promise<string | undefined>;
  listKnownCopies(): Promise<KnownCopy[]>;
}

export interface FileLocatorDeps {
  folders: FolderRules;
  cloudFiles: CloudFiles;
  /** Returns where a file is that was named before its folder moved. */
  presentPath(path: string): Promise<string>;
}

const MAX_SEARCHED_ENTRIES = 50_000;
/** Half the cost of `stat` from `fs/promises`, which matters with 100,000 files. */
const readStats = promisify(stat);

/** Resolves to undefined for folders, devices, and paths that are missing or can't be reached. */
export async function readLocalFile(path: string): Promise<LocalFile | undefined> {
  const stats = await requireDrive(path)
    .then(() => readStats(path))
    .catch(() => undefined);
  if (!stats?.isFile()) return undefined;
  const { size, modifiedAt = null } = describeStats(stats);
  return { path, size, modifiedAt };
}

async function firstFile(paths: (string | undefined)[]): Promise<LocalFile | undefined> {
  for (const path of paths) {
    const file = path && (await readLocalFile(path));
    if (file) return file;
  }
  return undefined;
}

/** Resolves the files that conversations reference. Caches folder listings, so create one per pass. */
export class FileLocator {
  readonly #folders: FolderRules;
  readonly #cloud: CloudFiles;
  readonly #presentPath: (path: string) => Promise<string>;
  readonly #names = new Map<string, Promise<Map<string, string>>>();
  #copies: Promise<Map<string, string>> | undefined;

  constructor({ folders, cloudFiles, presentPath }: FileLocatorDeps) {
    this.#folders = folders;
    this.#cloud = cloudFiles;
    this.#presentPath = presentPath;
  }

  /**
   * Tries the path itself, then the only file of its name in the project that it was in, then a copy from the cloud. An
   * equal name alone proves something only if no folder is known: a file that was moved still is as it was seen `last`.
   */
  async resolveLocalFile(
    conversationId: string,
    path: string,
    projectDir?: string,
    last?: Pick<LocalFile, 'size' | 'modifiedAt'>,
  ): Promise<LocalFile | undefined> {
    const named = await this.findNamed(conversationId, path, projectDir);
    if (named) return named;
    const mayBeMoved = last || !/[\\/]/.test(path);
    const moved = mayBeMoved && (await firstFile([await this.#findMoved(path, projectDir)]));
    const isSame = moved && (!last || (moved.size === last.size && moved.modifiedAt === last.modifiedAt));
    return isSame ? moved : firstFile([(await this.#knownCopies()).get(path)]);
  }

  /** Finds a file that was missing. To search for each cloud file that was never downloaded would block for seconds. */
  async findReturned(conversationId: string, path: string, projectDir?: string): Promise<LocalFile | undefined> {
    if (isRemoteUrl(path)) return firstFile([(await this.#knownCopies()).get(path)]);
    return this.findNamed(conversationId, path, projectDir);
  }

  /** Tries only the path itself, without searching by name. */
  async findNamed(conversationId: string, path: string, projectDir?: string): Promise<LocalFile | undefined> {
    if (isRemoteUrl(path)) {
      return firstFile([await this.#cloud.locateCloudFile(conversationId, path).catch(() => undefined)]);
    }
    return firstFile(await this.placesOf(path, projectDir));
  }

  /** Returns the paths on this computer that the path may stand for. */
  async placesOf(path: string, projectDir?: string): Promise<string[]> {
    const present = await this.#presentPath(path);
    const inProject = projectDir && resolveWorkspaceFilePath(this.#folders, projectDir, present);
    return [inProject, resolveDirectPreviewPath(this.#folders, present)].flatMap((place) => place || []);
  }

  async #findMoved(path: string, projectDir: string | undefined): Promise<string | undefined> {
    const folders = this.#folders;
    const wasElsewhere = folders.path.isAbsolute(path) && !folders.isInside(path, projectDir ?? '');
    if (!projectDir || isRemoteUrl(path) || wasElsewhere) return undefined;
    return (await this.#filesIn(projectDir)).get(this.#nameKey(path));
  }

  #nameKey(path: string): string {
    const name = fileNameFromPath(path).normalize();
    return this.#folders.path.sep === '\\' ? name.toLowerCase() : name;
  }

  /** Maps the file names below the folder to their paths. */
  #filesIn(folder: string): Promise<Map<string, string>> {
    const key = this.#folders.key(folder);
    const read = async () => {
      const files = new Map<string, string>();
      if (this.#folders.isDrive(folder) || !(await isDriveAnswering(folder))) return files;
      await scan(`${folder}${this.#folders.path.sep}`, MAX_SEARCHED_ENTRIES, (hit) => {
        const name = this.#nameKey(hit.name);
        // Of several files with the name, none is known to be the one that was moved.
        files.set(name, files.has(name) ? '' : this.#folders.path.join(folder, hit.folder, hit.name));
      });
      return files;
    };
    const files = this.#names.get(key) ?? read();
    this.#names.set(key, files);
    return files;
  }

  /** Maps the addresses of cloud files to their copies. */
  #knownCopies(): Promise<Map<string, string>> {
    const read = async () => {
      const copies = new Map<string, string>();
      for (const copy of await this.#cloud.listKnownCopies().catch(() => [])) {
        if (copy.url) copies.set(copy.url.trim(), copy.path);
      }
      return copies;
    };
    return (this.#copies ??= read());
  }
}
