import type { Log } from '#core/base';
import {
  type FileScope,
  readWorkspaceEditorFile,
  readWorkspacePreview,
  writeWorkspaceEditorFile,
} from '#core/previews';
import { type FolderRules, resolveConversationFilePath, resolveDirectPreviewPath } from '#core/workspaces';
import type { Operations } from '#shared/bridge/contract';
import { REJECTED_FILE_TEXT, RISK_REJECTED } from '#shared/chat/risk';
import type { EditorFileWriteRequest } from '#shared/files/files';
import type { Workspace } from '#shared/files/workspace';
import { ZarnError, errorCode } from '#shared/lib/errors';
import type { FileSafety } from './file-safety.ts';

export interface OpenFilesDeps {
  folders: FolderRules;
  log: Pick<Log, 'writeAudit'>;
  safety: FileSafety;
  /** When false, any local file can be read. */
  isFileAccessGuardEnabled: boolean;
  workspaces: { list(): Promise<Workspace[]>; previewExtraRoots(): string[] };
  resolveConversationProjectDir(conversationId: string): Promise<string | undefined>;
  /** The signed-in user's data root. */
  userRoot(): string | undefined;
  /** The folders that receive cloud downloads. */
  downloadFolders(): string[];
}

interface FileRequest {
  event: 'file.read-preview' | 'file.read-editor' | 'file.write-editor';
  workspaceId: unknown;
  path: unknown;
  conversationId: unknown;
  rejectedText: string;
  /** Whether a write keeps a backup. */
  backup?: boolean;
}

/** The folders a request may access, and the details for its audit record. */
interface FileAccess {
  roots: Pick<FileScope, 'hostPath' | 'extraRoots' | 'searchRoots'>;
  details: Record<string, unknown>;
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

/** Previews, reads and writes files for the window, restricted to the user's folders. */
export class OpenFiles {
  readonly #deps: OpenFilesDeps;

  constructor(deps: OpenFilesDeps) {
    this.#deps = deps;
  }

  readPreview: Operations['files']['readPreview'] = (workspaceId, path, conversationId) =>
    this.#open(
      { event: 'file.read-preview', workspaceId, path, conversationId, rejectedText: REJECTED_FILE_TEXT },
      (scope) => readWorkspacePreview(scope, path),
    );

  readEditorFile: Operations['files']['readEditorFile'] = (workspaceId, path, conversationId) =>
    this.#open(
      { event: 'file.read-editor', workspaceId, path, conversationId, rejectedText: REJECTED_FILE_TEXT },
      (scope) => readWorkspaceEditorFile(scope, path),
    );

  writeEditorFile: Operations['files']['writeEditorFile'] = async (workspaceId, path, request, conversationId) => {
    const { base64, expectedMtimeMs, backup } = Object(request) as Partial<EditorFileWriteRequest>;
    if (!isText(path) || !isText(base64)) {
      this.#audit('file.write-editor', 'failed', { errorCode: 'INVALID_PATH' });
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
      (scope) =>
        writeWorkspaceEditorFile(scope, path, {
          base64,
          expectedMtimeMs: typeof expectedMtimeMs === 'number' ? expectedMtimeMs : undefined,
          backup: backup === true,
        }),
    );
  };

  async #open<R extends { ok: boolean }>(
    request: FileRequest,
    run: (scope: FileScope) => Promise<R>,
  ): Promise<R | { ok: false; error: string }> {
    const { event, rejectedText } = request;
    if (!isText(request.path)) {
      this.#audit(event, 'failed', { errorCode: 'INVALID_PATH' });
      return { ok: false, error: '路径无效' };
    }
    try {
      const access = await this.#resolveAccess(request, request.path);
      if (!access) {
        this.#audit(event, 'denied', { errorCode: 'WORKSPACE_REQUIRED' });
        return { ok: false, error: '请先选择工作空间' };
      }
      const result = await run({
        ...access.roots,
        folders: this.#deps.folders,
        admit: (path) => this.#throwIfRejected(path, rejectedText),
      });
      const { details } = access;
      if (result.ok) this.#audit(event, 'success', { details });
      else this.#audit(event, 'failed', { details, errorCode: 'OPERATION_REJECTED' });
      return result;
    } catch (error) {
      if (errorCode(error) === RISK_REJECTED) {
        this.#audit(event, 'denied', { errorCode: RISK_REJECTED });
        return { ok: false, error: rejectedText };
      }
      this.#audit(event, 'failed', { errorCode: errorCode(error) ?? 'UNKNOWN' });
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

    const known = isText(workspaceId) ? await workspaces.list().catch(() => []) : [];
    const workspace = known.find(({ id }) => id === String(workspaceId).trim());
    if (workspace) {
      const { id, hostPath, runtimePath } = workspace;
      const previewRoots = isWrite ? [] : workspaces.previewExtraRoots();
      const extraRoots = [runtimePath, ...previewRoots, userRoot() ?? ''];
      return { roots: { hostPath, extraRoots, searchRoots: [runtimePath] }, details: { workspaceId: id, backup } };
    }

    const projectDir = isText(conversationId) && (await this.#deps.resolveConversationProjectDir(conversationId));
    if (isText(projectDir) && resolveConversationFilePath(folders, projectDir, path)) {
      return { roots: { hostPath: projectDir }, details: { conversationId } };
    }
    const folder = direct && this.#deps.downloadFolders().find((root) => folders.isPathUnderRoots(direct, [root]));
    return folder ? { roots: { hostPath: folder }, details: { cloudFile: true, backup } } : undefined;
  }

  /** Fails open: the file is allowed if the check itself throws. */
  async #throwIfRejected(path: string, text: string): Promise<void> {
    const { safety } = this.#deps;
    const isRejected = await Promise.resolve(path)
      .then((file) => safety.isRejectedFilePath(file))
      .catch(() => false);
    if (isRejected) throw new ZarnError(text, RISK_REJECTED);
  }

  #audit(
    event: FileRequest['event'],
    result: 'success' | 'failed' | 'denied',
    more: { errorCode?: string; details?: Record<string, unknown> },
  ): void {
    this.#deps.log.writeAudit({ event, source: 'renderer', result, target: { type: 'file' }, ...more });
  }
}
