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
  /** False lets every local file be read. */
  isFileAccessGuardEnabled: boolean;
  workspaces: { list(): Promise<Workspace[]>; previewExtraRoots(): string[] };
  resolveConversationProjectDir(conversationId: string): Promise<string | undefined>;
  /** The signed-in user's own folder. */
  userRoot(): string | undefined;
  /** Where files from the cloud arrive. */
  landingFolders(): string[];
}

interface FileRequest {
  event: 'file.read-preview' | 'file.read-editor' | 'file.write-editor';
  workspaceId: unknown;
  path: unknown;
  conversationId: unknown;
  rejectedText: string;
}

/** The folders in which a request may find its file, and what the audit says of them. */
interface Place {
  roots: Pick<FileScope, 'hostPath' | 'extraRoots' | 'searchRoots'>;
  details: Record<string, unknown>;
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

/** Shows, opens and saves files for the window, only inside the folders that the user works in. */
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
      { event: 'file.write-editor', workspaceId, path, conversationId, rejectedText: '文件非法，暂不支持写入' },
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
      const place = await this.#findPlace(request, request.path);
      if (!place) {
        this.#audit(event, 'denied', { errorCode: 'WORKSPACE_REQUIRED' });
        return { ok: false, error: '请先选择工作空间' };
      }
      const answer = await run({
        ...place.roots,
        folders: this.#deps.folders,
        admit: (path) => this.#refuseRejected(path, rejectedText),
      });
      const { details } = place;
      if (answer.ok) this.#audit(event, 'success', { details });
      else this.#audit(event, 'failed', { details, errorCode: 'OPERATION_REJECTED' });
      return answer;
    } catch (error) {
      if (errorCode(error) === RISK_REJECTED) {
        this.#audit(event, 'denied', { errorCode: RISK_REJECTED });
        return { ok: false, error: rejectedText };
      }
      this.#audit(event, 'failed', { errorCode: errorCode(error) ?? 'UNKNOWN' });
      throw error;
    }
  }

  /** The workspace that was named, else the conversation's folder, else where files from the cloud arrive. */
  async #findPlace({ event, workspaceId, conversationId }: FileRequest, path: string): Promise<Place | undefined> {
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
      const shown = isWrite ? [] : workspaces.previewExtraRoots();
      const extraRoots = [runtimePath, ...shown, userRoot() ?? ''];
      return { roots: { hostPath, extraRoots, searchRoots: [runtimePath] }, details: { workspaceId: id } };
    }

    const projectDir = isText(conversationId) && (await this.#deps.resolveConversationProjectDir(conversationId));
    if (isText(projectDir) && resolveConversationFilePath(folders, projectDir, path)) {
      return { roots: { hostPath: projectDir }, details: { conversationId } };
    }
    const landing = direct && this.#deps.landingFolders().find((folder) => folders.isPathUnderRoots(direct, [folder]));
    return landing ? { roots: { hostPath: landing }, details: { cloudFile: true } } : undefined;
  }

  /** A test that fails lets the file through. */
  async #refuseRejected(path: string, text: string): Promise<void> {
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
