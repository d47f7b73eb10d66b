import { CLOUD_FILES_ROOT_ID, type DriveResult } from '#shared/drive/files';
import { type Fields, textOf } from '#shared/lib/fields';
import type { DriveLog } from '../rest/request.ts';
import type { CloudFilesService } from '../service/cloud-files.ts';

const FIND_MAX_PAGES = 20;
const AFTER_CONFLICT = '，没有覆盖。请重新下载，把改动合并到新下载的文件里再上传；或者不加 overwrite，另存一份';
const IDS = ['fileId', 'folderId', 'parentId', 'addParentFolder', 'removeParentFolder'];

export type ToolResult<T = object> = ({ ok: true } & T) | { ok: false; error: string; authFailed: boolean };

interface SkillBridgeDeps {
  service: CloudFilesService;
  /** The core opens the files that a skill names, which the agent's sandbox doesn't cover. */
  requireFile(path: string, access: 'read' | 'write'): Promise<void>;
  hasToken(): Promise<boolean>;
  logger?: DriveLog;
}

export type DriveExecutor = ReturnType<typeof createDriveSkillBridge>;

function failed(
  { error, authFailed = false }: { error?: string; authFailed?: boolean },
  fallback = '云空间读取失败',
): ToolResult<never> {
  return { ok: false, error: error || fallback, authFailed };
}

/** Maps the drive server's routes onto the cloud files service. */
export function createDriveSkillBridge({ service, requireFile, hasToken, logger }: SkillBridgeDeps) {
  const pass = <T>(result: DriveResult<T>): ToolResult<T> => (result.ok ? result : failed(result));

  async function find(
    name: string,
    parentId = CLOUD_FILES_ROOT_ID,
    isFolderOnly = false,
  ): Promise<ToolResult<{ id: string | null }>> {
    let cursor: string | undefined;
    for (let count = 0; count === 0 || (cursor && count < FIND_MAX_PAGES); count += 1) {
      const page = await service.list(parentId, cursor);
      if (!page.ok) return failed(page);
      const found = page.entries.find((entry) => entry.name === name && (entry.isFolder || !isFolderOnly));
      if (found) return { ok: true, id: found.id };
      cursor = page.nextCursor ?? undefined;
    }
    return cursor
      ? failed({ error: '文件夹内容太多，没有找完。请换一个文件夹，或用 list 继续查找' })
      : { ok: true, id: null };
  }

  /** Returns the id of a folder in the root, which is created if it doesn't exist. */
  async function openFolder(name: string): Promise<ToolResult<{ id: string }>> {
    const found = await find(name, CLOUD_FILES_ROOT_ID, true);
    // It may exist all the same: under its cleaned name, among too many others, or because it was just created.
    const folder = found.ok && found.id ? found : await service.createFolder({ name, reuseIfExists: true });
    if (!folder.ok) return failed(folder);
    if (!folder.id) return failed({ error: `没有找到文件夹「${name}」，请用 find 确认后再上传` });
    return { ok: true, id: folder.id };
  }

  return {
    find,

    /** Says which id of a failed request is wrong, because the drive only refuses the request. */
    async findWrongId(input: Fields): Promise<string | undefined> {
      const ids = IDS.map((name) => textOf(input[name]));
      for (const id of ids) {
        const entry = id && id !== CLOUD_FILES_ROOT_ID ? await service.entryOf(id) : undefined;
        if (entry && !entry.name) return `云空间里没有 id 为“${id}”的条目。这里不能写名字，先用 find 或 list 拿到 id`;
      }
      return undefined;
    },

    async mkdir(name: string, parentId?: string) {
      const result = await service.createFolder({ name, parentId });
      if (!result.ok) return failed(result);
      const { id } = result;
      return { ok: true as const, id, name: result.name, folder: id && (await service.folderNameOf(id)) };
    },

    health: async (): Promise<ToolResult<{ authorized: boolean }>> => ({
      ok: true,
      authorized: await hasToken().catch(() => false),
    }),

    async list(folderId = CLOUD_FILES_ROOT_ID, cursor?: string) {
      const page = await service.list(folderId, cursor);
      return page.ok ? { ok: true as const, entries: page.entries, nextCursor: page.nextCursor } : failed(page);
    },

    async space() {
      const usage = await service.space();
      const { ok, totalBytes, usedBytes, availableBytes } = usage;
      return ok ? { ok, totalBytes, usedBytes, availableBytes } : failed(usage, '云空间容量查询失败');
    },

    async upload(
      input: { localPath: string; name?: string; parentId?: string; dirName?: string; overwrite?: boolean },
      signal?: AbortSignal,
    ) {
      const { localPath: path, name, dirName, overwrite } = input;
      let { parentId } = input;
      await requireFile(path, 'read');
      if (!parentId && dirName) {
        const folder = await openFolder(dirName);
        if (!folder.ok) return folder;
        parentId = folder.id;
      }
      // Somebody may have saved the file while the agent was working on its copy.
      const result = await service.upload({ path, name, parentId, overwrite, refusesOutdated: true }, signal);
      if (result.ok) {
        const { fileId } = result;
        // The drive may have stored it under another name.
        return { ok: true as const, fileId, name: result.name, folder: await service.folderNameOf(fileId) };
      }
      logger?.warn(`[drive-skill-bridge] 上传失败 ${path}: ${result.error}`);
      return failed(result.changedInDrive ? { error: result.error + AFTER_CONFLICT } : result);
    },

    async download(
      { fileId: id, ...target }: { fileId: string; destPath: string; name?: string; size: number | null },
      signal?: AbortSignal,
    ) {
      await requireFile(target.destPath, 'write');
      const result = await service.download({ id, ...target }, signal);
      if (!result.ok) logger?.warn(`[drive-skill-bridge] 下载失败 id=${id}: ${result.error}`);
      return pass(result);
    },

    rename: async (id: string, name: string) => pass(await service.rename({ id, name })),

    async move(id: string, addParentFolder: string, removeParentFolder?: string) {
      const result = await service.move({ id, addParentFolder, removeParentFolder });
      return result.ok ? { ...result, folder: await service.folderNameOf(id) } : failed(result);
    },
  };
}
