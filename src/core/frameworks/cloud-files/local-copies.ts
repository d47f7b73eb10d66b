import { readdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { sanitizeFileName, splitFileName } from '#core/drive';
import type { CloudTaskFile } from '#shared/files/files';
import type { CloudSide } from '../cloud-side.ts';
import { CLOUD_FILES_FOLDER } from '../cloud/store/cloud-store.ts';

export const cloudFileDestDir = (userRoot: string) => join(userRoot, 'downloads');

export interface CloudLocalArtifact {
  path: string;
  /** Absent if only the name matches, since that doesn't prove that the file is the conversation's. */
  url?: string;
  conversationId?: string;
}

const entriesOf = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => []);

/** Removes the suffix that a download gets when its name is taken. */
function normalizeDownloadedName(name: string): string {
  const [stem, extension] = splitFileName(sanitizeFileName(name));
  return (stem.replace(/ \(\d+\)$/, '') + extension).toLowerCase();
}

/** Maps file names to paths. The first folder wins, and within it the exact name. */
async function indexByName(folders: string[]): Promise<Map<string, string>> {
  const index = new Map<string, string>();
  for (const folder of folders) {
    const names = (await entriesOf(folder)).flatMap((entry) => (entry.isFile() ? [entry.name] : []));
    for (const keyOf of [(name: string) => name.toLowerCase(), normalizeDownloadedName]) {
      for (const name of names) if (!index.has(keyOf(name))) index.set(keyOf(name), join(folder, name));
    }
  }
  return index;
}

export type CloudFiles = ReturnType<typeof createCloudFiles>;

/** Finds and fetches this computer's copies of the files in one user's cloud conversations. */
export function createCloudFiles({ store, backfill, download, copies }: CloudSide, userRoot: string) {
  function listRecordedCopies(): CloudLocalArtifact[] {
    const recorded = [...store.listLocalArtifacts(), ...store.listLocalBlockArtifacts()];
    return [...new Map(recorded.map((copy) => [copy.path.toLowerCase(), copy])).values()];
  }

  /** Adds the files that the user may have downloaded by other means. */
  async function listCloudLocalArtifacts(extraFolders: string[] = []): Promise<CloudLocalArtifact[]> {
    const recorded = listRecordedCopies();
    const copiedUrls = new Set(recorded.map(({ url }) => url));
    const remote = store.listRemoteArtifacts().filter(({ url }) => !copiedUrls.has(url));
    if (remote.length === 0) return recorded;

    const parent = join(userRoot, CLOUD_FILES_FOLDER);
    const subfolders = (await entriesOf(parent)).flatMap((entry) =>
      entry.isDirectory() ? join(parent, entry.name) : [],
    );
    const index = await indexByName([cloudFileDestDir(userRoot), ...extraFolders, ...subfolders]);
    const found = new Map(recorded.map((copy) => [copy.path.toLowerCase(), copy]));
    for (const { name } of remote) {
      const path = index.get(name.toLowerCase()) ?? index.get(normalizeDownloadedName(name));
      if (path && !found.has(path.toLowerCase())) found.set(path.toLowerCase(), { path });
    }
    return [...found.values()];
  }

  return {
    listRecordedCopies,
    listCloudLocalArtifacts,
    async listTaskFiles(conversationId: string): Promise<CloudTaskFile[]> {
      const blocks = store.getMessages(conversationId).flatMap((message) => message.blocks);
      const files = new Map<string, CloudTaskFile>();
      for (const block of blocks) {
        if (block.type !== 'file' || !block.url || !block.sourceUrl || files.has(block.url)) continue;
        const { url: path, name = basename(path) } = block;
        const copy = await copies.at(path).catch(() => undefined);
        if (copy) files.set(path, { name, path, isChanged: copy.isChanged });
      }
      return [...files.values()];
    },
    async noteTaskFileSent(path: string, modifiedAt: number): Promise<void> {
      const file = await stat(path).catch(() => undefined);
      if (file?.mtimeMs === modifiedAt) await copies.rebase({ id: '', path, version: undefined, file });
    },
    cloudFileDestDir: () => cloudFileDestDir(userRoot),
    getCloudFileDownloader: () => download,
    getCloudFileBackfill: () => backfill,
    async locateCloudFileLocal(conversationId: string, url: string): Promise<string | undefined> {
      if (!store.get(conversationId)) return undefined;
      return store.localPathForUrl(url) ?? store.localPathForSourceUrl(url) ?? undefined;
    },
  };
}
