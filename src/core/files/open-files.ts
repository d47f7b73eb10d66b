import { type Log, findOnDisk } from '#core/base';
import {
  type FileScope,
  type OfficeReader,
  readWorkspaceEditorFile,
  readWorkspacePreview,
  refuseOutside,
  writeWorkspaceEditorFile,
} from '#core/previews';
import {
  type FolderRules,
  resolveConversationFilePath,
  resolveDirectPreviewPath,
  resolveWorkspaceFilePath,
} from '#core/workspaces';
import type { Operations } from '#shared/bridge/contract';
import { REJECTED_FILE_TEXT, RISK_REJECTED } from '#shared/chat/risk';
import type { EditorFileWriteRequest } from '#shared/files/files';
import type { Workspace } from '#shared/files/workspace';
import { ZarnError, errorCode } from '#shared/lib/errors';
import type { Platform } from '#shell';
import { type FileSafety, isRejectedFile } from './file-safety.ts';
import type { UserSaves } from './user-saves.ts';

export interface OpenFilesDeps {
  folders: FolderRules;
  log: Pick<Log, 'writeAudit' | 'warn'>;
  office: OfficeReader;
  safety: FileSafety;
  /** When false, any local file can be read. */
  isFileAccessGuardEnabled: boolean;
  workspaces: { list(): Promise<Workspace[]>; previewExtraRoots(): string[] };
  resolveConversationProjectDir(conversationId: string): Promise<string | undefined>;
  /** The signed-in user's data root. */
  userRoot(): string | undefined;
  /** The folders that receive cloud downloads. */
  downloadFolders(): string[];
  saves(): UserSaves | undefined;
  replaceFile?: Platform['replaceFile'];
}

interface FileRequest {
  event: 'file.read-preview' | 'file.read-editor' | 'file.write-editor';
  workspaceId: unknown;
  path: unknown;
  conversationId: unknown;
  rejectedText: string;
  /** Whether a write keeps a backup. */
  backup?: boolean;
  /** Aborts when the request has timed out. It has its audit record then, and gets no second one. */
  signal?: AbortSignal;
}

/** The folders a request may access, and the details for its audit record. */
interface FileAccess {
  roots: Pick<FileScope, 'hostPath' | 'extraRoots'>;
  details: Record<string, unknown>;
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

/** Previews, reads and writes files for the window, restricted to the user's folders. */
export class OpenFiles {
  readonly #deps: OpenFilesDeps;
  /** By user and task. What the user has changed there can be saved after another device has deleted the task. */
  readonly #taskFolders = new Map<string, string>();

  constructor(deps: OpenFilesDeps) {
    this.#deps = deps;
  }

  readPreview: Operations['files']['readPreview'] = (workspaceId, path, conversationId, isUpdate) => {
    const { office, log } = this.#deps;
    const event = 'file.read-preview';
    return office.withOfficePreviewDeadline(
      path,
      (timed) =>
        this.#open(
          { event, workspaceId, path, conversationId, rejectedText: REJECTED_FILE_TEXT, signal: timed?.signal },
          (scope) =>
            timed
              ? office.readWorkspaceOfficePreview(scope, path, { ...timed, isUpdate })
              : readWorkspacePreview(scope, path, log),
        ),
      () => this.#audit({ event }, 'failed', { errorCode: 'PREVIEW_TIMEOUT' }),
    );
  };

  readEditorFile: Operations['files']['readEditorFile'] = (workspaceId, path, conversationId) =>
    this.#open(
      { event: 'file.read-editor', workspaceId, path, conversationId, rejectedText: REJECTED_FILE_TEXT },
      (scope) => readWorkspaceEditorFile(scope, path),
    );

  writeEditorFile: Operations['files']['writeEditorFile'] = async (workspaceId, path, request, conversationId) => {
    const { base64, expectedMtimeMs, backup, onlyBackup } = Object(request) as Partial<EditorFileWriteRequest>;
    if (!isText(path) || !isText(base64)) {
      this.#audit({ event: 'file.write-editor' }, 'failed', { errorCode: 'INVALID_PATH' });
      return { ok: false, error: '路径或内容无效' };
    }
    return this.#open(
      {
        event: 'file.write-editor',
        workspaceId,
        path,
        conversationId,
        rejectedText: '文件非法，暂不支持写入',
        backup: backup === true,
      },
      async (scope) => {
        const result = await writeWorkspaceEditorFile(
          scope,
          path,
          {
            base64,
            expectedMtimeMs: typeof expectedMtimeMs === 'number' ? expectedMtimeMs : undefined,
            backup: backup === true,
            onlyBackup: onlyBackup && (onlyBackup === 'usual' ? 'usual' : 'lasting'),
          },
          this.#deps.replaceFile,
        );
        if (result.ok && onlyBackup) this.#deps.saves()?.forget(scope, path);
        else if (result.ok) this.#deps.saves()?.note(scope, path, base64, result.mtimeMs);
        return result;
      },
    );
  };

  isOutside: Operations['files']['isOutside'] = async (workspaceId, path, conversationId) => {
    const { folders } = this.#deps;
    const direct = resolveDirectPreviewPath(folders, path);
    if (!direct) return false;
    const request = { event: 'file.read-preview', workspaceId, path, conversationId, rejectedText: '' } as const;
    const { hostPath = '', extraRoots } = (await this.#resolveAccess(request, path))?.roots ?? {};
    const isInside = hostPath && resolveWorkspaceFilePath(folders, hostPath, path, extraRoots);
    const found = isInside ? undefined : await findOnDisk(direct);
    return found !== undefined && (found.isFile() || found.isDirectory());
  };

  async #open<R extends { ok: boolean }>(
    request: FileRequest,
    run: (scope: FileScope) => Promise<R>,
  ): Promise<R | { ok: false; error: string }> {
    const { rejectedText } = request;
    if (!isText(request.path)) {
      this.#audit(request, 'failed', { errorCode: 'INVALID_PATH' });
      return { ok: false, error: '路径无效' };
    }
    try {
      const access = await this.#resolveAccess(request, request.path);
      if (!access) {
        this.#audit(request, 'denied', { errorCode: 'WORKSPACE_REQUIRED' });
        return await refuseOutside(this.#deps.folders, request.path, '请先选择工作空间');
      }
      const result = await run({
        ...access.roots,
        folders: this.#deps.folders,
        admit: (path) => this.#throwIfRejected(path, rejectedText),
      });
      const { details } = access;
      if (result.ok) this.#audit(request, 'success', { details });
      else this.#audit(request, 'failed', { details, errorCode: 'OPERATION_REJECTED' });
      return result;
    } catch (error) {
      if (errorCode(error) === RISK_REJECTED) {
        this.#audit(request, 'denied', { errorCode: RISK_REJECTED });
        return { ok: false, error: rejectedText };
      }
      this.#audit(request, 'failed', { errorCode: errorCode(error) ?? 'UNKNOWN' });
      throw error;
    }
  }

  /** Tries the given workspace, then the conversation's folder, then the download folders. */
  async #resolveAccess(
    { event, workspaceId, conversationId, backup }: FileRequest,
    path: string,
  ): Promise<FileAccess | undefined> {
    const { folders, workspaces, userRoot } = this.#deps;
    const isWrite = event === 'file.write-editor';
    const direct = resolveDirectPreviewPath(folders, path);
    if (!this.#deps.isFileAccessGuardEnabled && !isWrite && direct) {
      return { roots: { hostPath: folders.path.dirname(direct) }, details: { direct: true } };
    }

    const known = isText(workspaceId) ? await workspaces.list() : [];
    const workspace = known.find(({ id }) => id === String(workspaceId).trim());
    if (workspace) {
      const { id, hostPath, runtimePath } = workspace;
      const previewRoots = isWrite ? [] : workspaces.previewExtraRoots();
      const extraRoots = [runtimePath, ...previewRoots, userRoot() ?? ''];
      return { roots: { hostPath, extraRoots }, details: { workspaceId: id, backup } };
    }

    const projectDir = isText(conversationId) && (await this.#folderOf(conversationId));
    if (isText(projectDir) && resolveConversationFilePath(folders, projectDir, path)) {
      return { roots: { hostPath: projectDir }, details: { conversationId } };
    }
    const folder = direct && this.#deps.downloadFolders().find((root) => folders.isPathUnderRoots(direct, [root]));
    return folder ? { roots: { hostPath: folder }, details: { cloudFile: true, backup } } : undefined;
  }

  async #folderOf(conversationId: string): Promise<string | undefined> {
    const key = JSON.stringify([this.#deps.userRoot(), conversationId]);
    const folder = await this.#deps.resolveConversationProjectDir(conversationId);
    if (folder) this.#taskFolders.set(key, folder);
    return folder ?? this.#taskFolders.get(key);
  }

  async #throwIfRejected(path: string, text: string): Promise<void> {
    if (await isRejectedFile(this.#deps.safety, path)) throw new ZarnError(text, RISK_REJECTED);
  }

  #audit(
    { event, signal }: Pick<FileRequest, 'event' | 'signal'>,
    result: 'success' | 'failed' | 'denied',
    more: { errorCode?: string; details?: Record<string, unknown> },
  ): void {
    if (signal?.aborted) return;
    this.#deps.log.writeAudit({ event, source: 'renderer', result, target: { type: 'file' }, ...more });
  }
}
