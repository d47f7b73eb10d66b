import { stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isDriveAnswering } from '#core/base';
import type { CloudTaskFile } from '#shared/files/files';
import type { CloudSide } from '../cloud-side.ts';
import { CLOUD_FILES_FOLDER } from '../cloud/store/cloud-store.ts';
import type { LocalArtifactRow } from '../cloud/store/file-locality.ts';

export const cloudFileDestDir = (userRoot: string) => join(userRoot, 'downloads');

/** The folders that receive the files of cloud tasks. The window may show and open what they hold. */
export const cloudTaskFolders = (userRoot: string) => [cloudFileDestDir(userRoot), join(userRoot, CLOUD_FILES_FOLDER)];

export type CloudFiles = ReturnType<typeof createCloudFiles>;

/** Finds and fetches this computer's copies of the files in one user's cloud conversations. */
export function createCloudFiles({ store, backfill, download, copies, documents }: CloudSide, userRoot: string) {
  let noted: Promise<unknown> = Promise.resolve();
  return {
    /** Only what was downloaded for its address. An equal name proves nothing. */
    listCloudLocalArtifacts(): LocalArtifactRow[] {
      const recorded = [...store.listLocalArtifacts(), ...store.listLocalBlockArtifacts()];
      return [...new Map(recorded.map((copy) => [copy.path.toLowerCase(), copy])).values()];
    },
    async listTaskFiles(conversationId: string): Promise<CloudTaskFile[]> {
      await noted;
      const blocks = store
        .getMessages(conversationId)
        .flatMap((message) => message.blocks)
        .flatMap((block) => (block.type === 'file' ? [block, ...documents.beside(block.url ?? '')] : []));
      const files = new Map<string, CloudTaskFile>();
      for (const block of blocks) {
        if (!block.url || !block.sourceUrl || files.has(block.url)) continue;
        const { url: path, name = basename(path) } = block;
        const copy =
          (await isDriveAnswering(path)) && (await copies.ofTask(conversationId, path).catch(() => undefined));
        if (copy) files.set(path, { name, path, isChanged: copy.isChanged });
      }
      return [...files.values()];
    },
    async noteTaskFile(conversationId: string, path: string, modifiedAt?: number): Promise<void> {
      async function note(): Promise<void> {
        const found = await stat(path).catch(() => undefined);
        // A file that the user has saved since then gets a record that doesn't match it, so it counts as changed.
        const file = found && { size: found.size, mtimeMs: modifiedAt ?? found.mtimeMs };
        if (file) await copies.addOfTask({ id: conversationId, path, version: undefined, file });
      }
      const noting = note();
      noted = Promise.allSettled([noted, noting]);
      await noting;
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
