/*
 * Takes one file part of an answer from first sight to its final state. The file joins the turn's
 * list at once with its remote URL, and each later outcome replaces that entry's block and goes
 * out as a `file` event. The pending download is kept on the entry, where the turn's finalizing
 * step waits for it briefly before the message is stored.
 */
import { isLinkExpired, sanitizeFileName } from '#core/drive';
import { isReportImageArtifact } from '#core/reports';
import type { FileBlock } from '#shared/chat/chat';
import { type Fields, textOf } from '#shared/lib/fields';
import type { CloudFileBackfillService } from '../files/backfill.ts';
import type { DownloadOutcome } from '../files/moderated-download.ts';
import { REJECTED_FILE } from '../store/file-locality.ts';
import type { CloudActiveTask } from './active-task.ts';
import type { RunningTurns, TurnDeps } from './running-turns.ts';

const SANDBOX_UPGRADE_TEXT = '云测沙箱版本较低，无法完成文件回传，请在手机端升级云测沙箱';

export interface ReplyFileDeps extends TurnDeps {
  turns: RunningTurns;
  files?: Pick<CloudFileBackfillService, 'fetch'>;
}

/** Reports, moderates and downloads a file of an answer. A file that fails never fails the turn. */
export function handleFilePart(deps: ReplyFileDeps, task: CloudActiveTask, file: Fields): void {
  const { conversationId, taskId } = task;
  const name = sanitizeFileName(file.name);
  const url = textOf(file.fileUrl) ?? textOf(file.uri) ?? '';
  const fileId = textOf(file.fileId);
  const mimeType = textOf(file.mimeType);
  // Without a file id, URL and raw name together identify the file, so a repeated part starts no
  // second download.
  const key = fileId ?? `${url}|${textOf(file.name) ?? ''}`;
  if (task.seenFileIds.has(key)) return;
  task.seenFileIds.add(key);

  const described: FileBlock = { type: 'file', name, ...(mimeType && { mimeType }), ...(fileId && { fileId }) };
  const entry: CloudActiveTask['files'][number] = { block: { ...described, url } };
  task.files.push(entry);
  const emit = (state: Partial<FileBlock>) => {
    // A download that ends after its turn changes nothing here, since the message has already been
    // stored from these entries.
    if (!deps.turns.isRunning(task)) return;
    const block = { ...described, ...state };
    // Rebuilt from `described`, so the first remote URL is gone unless the new state brings one.
    // With `arrival` cleared, finalizing no longer waits for this file.
    Object.assign(entry, { block, arrival: undefined });
    deps.emit({ type: 'file', conversationId, runId: taskId, ...(fileId && { fileId }), block });
  };
  if (!url) return emit({ isError: true, fileError: 'sandbox-upgrade-required', errorMessage: SANDBOX_UPGRADE_TEXT });

  // Reported before the download, so the sink gets the remote URL whatever the outcome. A name
  // such as "a.tar.GZ" gives the type "gz".
  deps.reportSink?.onArtifact({
    conversationId,
    runId: taskId,
    kind: isReportImageArtifact(name, mimeType) ? 'image' : 'file',
    name,
    url,
    taskId: fileId,
    fileType: /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase(),
  });
  if (!deps.files) return emit(failure(url, '下载实现不可用'));
  const input = { name, url, ...(mimeType && { mimeType }), sessionId: conversationId, interactionId: taskId };
  entry.arrival = deps.files.fetch(input).then((outcome) => emit(stateOf(url, outcome)));
}

function stateOf(url: string, outcome: DownloadOutcome): Partial<FileBlock> {
  if (outcome.kind === 'local') return { url: outcome.path, sourceUrl: url };
  if (outcome.kind === 'rejected') return { sourceUrl: url, ...REJECTED_FILE };
  return outcome.kind === 'failed' ? failure(url, outcome.error, outcome.status) : { url };
}

function failure(url: string, errorMessage: string, status?: number): Partial<FileBlock> {
  return { url, isError: true, fileError: isLinkExpired(status) ? 'link-expired' : 'download-failed', errorMessage };
}
