/*
 * Carries out what the user does with entries of the files page: create a folder, copy, delete,
 * and add to a task. The cloud actions wait for the drive's answer, turn a failure into a toast or
 * a report, and refresh the list after a success. Copying is the longest path, since it goes
 * through a local file and has to clean that up on every way out. Adding to a task checks all
 * entries first, so that a refusal adds none of them.
 */
import { describeCloudEntryError, explainFailure } from '#shared/drive/errors';
import { COPY_SUBDIR } from '#shared/drive/files';
import { MAX_ATTACHMENT_BYTES } from '#shared/files/files';
import { zarn } from '../../bridge/zarn.ts';
import { cloudAttachmentPath } from '../../chat-model/cloud-attachment-path.ts';
import { MAX_CHAT_ATTACHMENT_FILES } from '../../chat-model/composer-draft.ts';
import { composerDraftKey } from '../../store/composer-drafts.ts';
import { showToast, useAppStore, userSwitch } from '../../store/index.ts';
import { passOn } from '../../store/unsaved-tabs.ts';
import {
  cards,
  downloadCloudFileWithProgress,
  failureOf,
  forgetCancelledTransferTask,
  reportFailedTransfer,
  uploadCloudFileWithProgress,
  warnToast,
} from '../../transfers/index.ts';
import type { FilesPageEntry } from '../entries.ts';
import { type Crumb, ROOT_CRUMB } from './browsing.ts';
import { browsing, ensureCloudSpace, finishTransfer, handleSpaceFull, showDialog, usePage } from './page.ts';
import { settleCloudFiles } from './previews.ts';

const DRIVE_EXPIRED_HINT = '，云空间权益已到期，续费后可再试';
const COPY_BLOCKED = '复制的文件要重新上传到云空间，而权益到期后不能上传';
const LONG_MS = 4200;

export async function createCloudFolder(typed: string): Promise<void> {
  const name = typed.trim();
  if (!name) return showToast('文件夹名不能为空');
  if (!ensureCloudSpace()) return;
  // A rejected call becomes a failed result, so the branches below handle both kinds of failure.
  const result = await zarn.cloudFiles.createFolder({ parentId: browsing.currentFolder().id, name }).catch(failureOf);
  if (result.ok) {
    // Without an argument this closes the dialog. After a failure it stays open, so the name can
    // be corrected.
    showDialog();
    showToast(`已在云空间新建文件夹「${name}」`, 3000);
    browsing.refreshCloud();
  } else if (result.spaceFull) handleSpaceFull();
  else if (result.sameName)
    warnToast(`${result.error}「${name}」`, '云空间当前目录里已有同名条目，新建文件夹不会自动合并，请换一个名字后重试');
  else warnToast('新建文件夹失败，请重试', result.error);
}

/** The drive can't copy, so the file is downloaded and uploaded again. The last of `trail` is the target. */
export async function copyCloudEntry(source: FilesPageEntry, trail: Crumb[]): Promise<void> {
  // Nothing waits between this check and setting the flag, so a second call can't slip in and
  // start another copy.
  if (usePage.getState().isCopying || !ensureCloudSpace()) return;
  usePage.setState({ isCopying: true });
  // Asked anew, because the usage in the state may be outdated. If the answer fails, the copy is
  // tried anyway and the upload reports a full drive itself.
  const space = await browsing.loadUsage();
  // Must come before the next check, which is true for a total of 0 as well and would report a
  // full drive instead of an expired plan.
  if (space?.ok && space.totalBytes === 0)
    warnToast(`无法复制：「${source.name}」${DRIVE_EXPIRED_HINT}`, COPY_BLOCKED, LONG_MS);
  else if (space?.ok && space.usedBytes >= space.totalBytes) handleSpaceFull();
  else {
    showDialog();
    await copy(source, trail);
  }
  usePage.setState({ isCopying: false });
}

async function copy(source: FilesPageEntry, trail: Crumb[]): Promise<void> {
  // Comes before the download, which would otherwise miss changes the user has made in an opened
  // copy.
  if (!(await settleCloudFiles([source]))) return;
  const { id, name, size } = source;
  const target = trail.at(-1) ?? ROOT_CRUMB;
  const progressLabel = `正在复制「${name}」到「${target.name}」`;
  const taskId = cards.begin({ name, total: 1, kind: 'download', progressLabel, cancelLabel: '复制' });
  // Shared by download and upload, so both report to the same card and the same row.
  const tracked = { taskId, rowId: id, name, total: size };
  function fail(error: string, detail: string): void {
    cards.drop(taskId);
    reportFailedTransfer(`复制失败：「${name}」：${explainFailure(error)}`, detail);
  }

  // The separate folder is what lets the cleanup below recognise a file made just for this copy.
  const local = await downloadCloudFileWithProgress({ ...tracked, fileId: id, subdir: COPY_SUBDIR });
  try {
    // Checked after the download and again after the upload, as the user can cancel during either.
    if (forgetCancelledTransferTask(taskId)) return;
    if (!local.ok) return fail(local.error, `没能从云空间取到文件内容：${local.error}`);
    const result = await passOn(local.path, (path) =>
      uploadCloudFileWithProgress({ ...tracked, path, parentId: target.id }),
    );
    if (forgetCancelledTransferTask(taskId)) return;
    // No result means there is nothing to report, so the card just goes.
    if (!result) return cards.drop(taskId);
    if (result.ok) {
      cards.succeed(taskId, { label: copyDoneLabel(name, result.name, trail.map((crumb) => crumb.name).join(' / ')) });
      finishTransfer();
    } else if (result.spaceFull) {
      cards.drop(taskId);
      handleSpaceFull();
    } else fail(result.error, result.error);
  } finally {
    // Runs on each return above. A file whose parent folder isn't COPY_SUBDIR is left alone, since
    // it wasn't put there for this copy.
    if (local.ok && local.path.split(/[\\/]/).at(-2) === COPY_SUBDIR)
      await zarn.localFs.trash(local.path).catch(() => undefined);
  }
}

function copyDoneLabel(source: string, stored: string, targetLabel: string): string {
  // If "a.txt" was stored as "a (1).txt", the label adds that name. A blank stored name counts as
  // unchanged.
  const landed = stored.trim() || source;
  return `已复制「${source}」到「${targetLabel}」${landed === source ? '' : `：目标里已有同名文件，这份另存为「${landed}」`}`;
}

export async function deleteCloudEntries(entries: FilesPageEntry[]): Promise<void> {
  // Taken before the first wait, so it belongs to the user who started the deletion, not to one
  // who signs in meanwhile.
  const { signal } = userSwitch.user;
  const removed: string[] = [];
  const failures: { name: string; message: string }[] = [];
  for (const { id, name } of entries) {
    const result = await zarn.cloudFiles.remove({ id }).catch(failureOf);
    // Stops the remaining deletions and leaves the dialog, selection and list untouched.
    if (signal.aborted) return;
    // An entry that no longer exists counts as removed, as that is what the user wanted.
    if (result.ok || describeCloudEntryError(result.error).gone) removed.push(id);
    else failures.push({ name, message: explainFailure(result.error) });
  }
  const [failure] = failures;
  // With nothing removed, the dialog stays open and the list needs no refresh.
  if (removed.length === 0) return showToast(failure?.message ?? '删除失败', LONG_MS);
  showDialog();
  // Entries that failed stay selected for another try.
  browsing.select(removed, false);
  if (failure)
    showToast(`已删除 ${removed.length} 项，${failures.length} 项失败（${failure.name}：${failure.message}）`, LONG_MS);
  else showToast(entries.length === 1 ? `已删除「${entries[0]?.name}」` : `已删除 ${removed.length} 项`, 3000);
  browsing.refreshCloud();
}

/** Adds to what the user has already written for the new task. Returns false if one of the entries can't be added. */
export function addEntriesToTask(entries: FilesPageEntry[]): boolean {
  const folders = entries.filter(({ isFolder }) => isFolder).map(({ name }) => `「${name}」`);
  if (folders.length > 0) {
    showDialog({ kind: 'folder-blocked', ...folderBlockedTexts(folders) });
    return false;
  }
  // Each attempt to send it would download it first.
  const tooLarge = entries.find(({ size }) => (size ?? 0) > MAX_ATTACHMENT_BYTES);
  if (tooLarge) {
    warnToast(`「${tooLarge.name}」超过 ${MAX_ATTACHMENT_BYTES / 1_048_576}MB 上限，无法添加到任务`);
    return false;
  }
  const { startCloudAttachmentDownload, addLocalFiles } = useAppStore.getState();
  // A local file keeps its own path. A cloud file gets one derived from its id and name, and its
  // download is started below.
  const files = entries.map(({ id, name, localPath }) => ({
    name,
    path: localPath?.trim() || cloudAttachmentPath(id, name),
  }));
  // Limits the downloads that are started. The list handed to addLocalFiles is not shortened.
  for (const entry of entries.slice(0, MAX_CHAT_ATTACHMENT_FILES))
    if (!entry.localPath) startCloudAttachmentDownload(entry);
  showToast('已添加到任务');
  addLocalFiles(composerDraftKey(undefined), files);
  return true;
}

function folderBlockedTexts(names: string[]): { title: string; text: string } {
  const advice = '任务只支持添加文件，请取消勾选文件夹后再试';
  if (names.length === 1) return { title: `无法将文件夹${names[0]}添加到任务中`, text: advice };
  // Five folders are shown as the first three names followed by the total of 5, while three are
  // simply listed.
  const more = names.length > 3 ? ` 等 ${names.length} 个文件夹` : '';
  return {
    title: `无法将文件夹添加到任务中（已勾选 ${names.length} 个文件夹）`,
    text: `已勾选：${names.slice(0, 3).join('、')}${more}。${advice}`,
  };
}
