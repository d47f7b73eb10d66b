/*
 * Uploads a conversation's file to the cloud space: it finds the local path, settles unsaved
 * edits, then runs the transfer under a task card. The card's task and the transfer have separate
 * ids, linked by `beginTransfer`. Callers get true only for a finished upload.
 */
import { DRIVE_UPLOAD_FOLDER_NAME } from '#shared/drive/files';
import { DRIVE_SPACE_FULL } from '#shared/drive/texts';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { zarn } from '../bridge/zarn.ts';
import { showToast } from '../store/index.ts';
import { settleUnsavedFiles } from '../store/unsaved-tabs.ts';
import { cards, failureOf, forgetCancelledTransferTask, reportFailedTransfer, warnToast } from '../transfers/index.ts';
import { resolveFileRevealPath } from './artifact-paths.ts';

const UPLOAD_FAILED = '文件上传失败，请重试';

interface ArtifactSource {
  rawPath: string;
  name?: string;
  hostPath?: string;
  conversationId?: string;
}

async function resolveArtifactLocalPath({
  rawPath,
  hostPath,
  conversationId,
}: ArtifactSource): Promise<string | undefined> {
  const folder = conversationId
    ? await zarn.workspaces.resolveConversationDirectory(conversationId).catch(() => undefined)
    : undefined;
  // A relative path needs a base folder. The conversation's own directory goes first; if the
  // lookup fails or gives a blank path, the caller's `hostPath` is used.
  return resolveFileRevealPath(rawPath, (folder?.ok && folder.hostPath?.trim()) || hostPath);
}

/** Uploads a file of a conversation to the drive's upload folder. */
export async function uploadArtifactToCloud(source: ArtifactSource): Promise<boolean> {
  const localPath = await resolveArtifactLocalPath(source);
  if (!localPath) {
    warnToast(UPLOAD_FAILED, `无法定位本地文件：${source.rawPath}`);
    return false;
  }
  // Without a settled path the upload ends before any card exists, so there is nothing to clean
  // up.
  const [path] = (await settleUnsavedFiles([localPath])) ?? [];
  if (!path) return false;
  const name = source.name?.trim() || fileNameFromPath(path) || 'file';
  const taskId = cards.begin({ name, total: 1 });
  const transferId = `artifact-${Date.now()}`;
  cards.beginTransfer(transferId, { taskId, name, kind: 'upload' });
  showToast(`正在上传「${name}」到云空间…`, 2400);
  // A rejection becomes a failed result, so the transfer is ended below in either case.
  const result = await zarn.cloudFiles.upload({ path, name, transferId }).catch(failureOf);
  cards.endTransfer(transferId);
  // This must come before the outcome is read, or a cancelled upload would also be announced as
  // done or failed.
  if (forgetCancelledTransferTask(taskId)) return false;
  if (result.ok) {
    cards.succeed(taskId, { label: `已成功上传「${name}」到云空间` });
    showToast(`已上传「${result.name || name}」到云空间「${DRIVE_UPLOAD_FOLDER_NAME}」`, 3000);
    return true;
  }
  cards.drop(taskId);
  const title = result.networkError ? '上传云空间请求失败，请检查网络' : UPLOAD_FAILED;
  // A full drive takes precedence over the network and general titles.
  reportFailedTransfer(result.spaceFull ? DRIVE_SPACE_FULL : title, result.error, [name]);
  return false;
}
