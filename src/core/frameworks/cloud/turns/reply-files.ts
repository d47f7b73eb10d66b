import { type DownloadCloudFile, isLinkExpired, sanitizeFileName } from '#core/drive';
import { isReportImageArtifact } from '#core/reports';
import type { FileBlock } from '#shared/chat/chat';
import { type Fields, textOf } from '#shared/lib/fields';
import {
  type CloudFileModerationInput,
  type CloudFileModerator,
  PROMOTE_FAILED_TEXT,
  downloadModerated,
  isVideo,
} from '../files/moderated-download.ts';
import { REJECTED_FILE } from '../store/file-locality.ts';
import type { CloudActiveTask } from './active-task.ts';
import type { RunningTurns, TurnDeps } from './running-turns.ts';

const SANDBOX_UPGRADE_TEXT = '云测沙箱版本较低，无法完成文件回传，请在手机端升级云测沙箱';

export interface ReplyFileDeps extends TurnDeps {
  turns: RunningTurns;
  downloadCloudFile?: DownloadCloudFile;
  fileModerator?: CloudFileModerator;
}

/** Reports, moderates and downloads a file of an answer. A file that fails never fails the turn. */
export function handleFilePart(deps: ReplyFileDeps, task: CloudActiveTask, file: Fields): void {
  const { conversationId, taskId } = task;
  const name = sanitizeFileName(file.name);
  const url = textOf(file.fileUrl) ?? textOf(file.uri) ?? '';
  const fileId = textOf(file.fileId);
  const mimeType = textOf(file.mimeType);
  const key = fileId ?? `${url}|${textOf(file.name) ?? ''}`;
  if (task.seenFileIds.has(key)) return;
  task.seenFileIds.add(key);

  const described: FileBlock = { type: 'file', name, ...(mimeType && { mimeType }), ...(fileId && { fileId }) };
  const pending = { ...described, url };
  const emit = (state: Partial<FileBlock>) => {
    if (!deps.turns.isRunning(task)) return;
    task.pendingFiles.delete(pending);
    const block = { ...described, ...state };
    task.files.push(block);
    deps.emit({ type: 'file', conversationId, runId: taskId, ...(fileId && { fileId }), block });
  };
  if (!url) return emit({ isError: true, fileError: 'sandbox-upgrade-required', errorMessage: SANDBOX_UPGRADE_TEXT });

  deps.reportSink?.onArtifact({
    conversationId,
    runId: taskId,
    kind: isReportImageArtifact(name, mimeType) ? 'image' : 'file',
    name,
    url,
    taskId: fileId,
    fileType: /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase(),
  });
  const { downloadCloudFile } = deps;
  if (!downloadCloudFile) return emit(failure(url, '下载实现不可用'));

  const { signal } = task.downloads;
  const download: DownloadCloudFile = (request) => downloadCloudFile({ ...request, signal });
  const input = { name, url, ...(mimeType && { mimeType }), sessionId: conversationId, interactionId: taskId };
  const crashed = () => failure(url, isVideo(name, mimeType) ? '下载器异常' : undefined);
  task.pendingFiles.set(pending, fetchFile(deps, download, input, signal).catch(crashed).then(emit));
}

async function fetchFile(
  deps: ReplyFileDeps,
  download: DownloadCloudFile,
  file: CloudFileModerationInput,
  ended: AbortSignal,
): Promise<Partial<FileBlock>> {
  const { store } = deps;
  const { url, sessionId: conversationId } = file;
  const outcome = await downloadModerated({
    file,
    destDir: store.filesDir(conversationId),
    download,
    moderate: (input) => moderateFile(deps, input),
    // The backfill has taken over.
    isStale: () => ended.aborted,
  });
  switch (outcome.kind) {
    case 'local':
      // After a user switch the store holds another user's conversations, and must not learn of this file.
      if (store.get(conversationId)) store.recordCloudFileLocal(url, outcome.path);
      return { url: outcome.path, sourceUrl: url };
    case 'rejected':
      return { sourceUrl: url, ...REJECTED_FILE };
    case 'failed':
      return failure(url, outcome.error, outcome.status);
    default:
      return failure(url, PROMOTE_FAILED_TEXT);
  }
}

async function moderateFile({ fileModerator }: ReplyFileDeps, file: CloudFileModerationInput) {
  try {
    return (await fileModerator?.(file)) ?? 'accept';
  } catch {
    return 'accept';
  }
}

function failure(url: string, errorMessage: string | undefined, status?: number): Partial<FileBlock> {
  const fileError = isLinkExpired(status) ? 'link-expired' : 'download-failed';
  return { url, isError: true, fileError, ...(errorMessage && { errorMessage }) };
}
