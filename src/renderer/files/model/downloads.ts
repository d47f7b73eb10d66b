/*
 * Downloads cloud files and whole folders as one task. The chosen entries are first walked into a
 * flat list of files, with limits on depth and number. Then the files are fetched one after
 * another under a shared card, and the outcome is reported once at the end. Cancellation is
 * checked between the steps, because each of them waits.
 */
import { explainFailure } from '#shared/drive/errors';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { zarn } from '../../bridge/zarn.ts';
import { showToast } from '../../store/index.ts';
import { passOn } from '../../store/unsaved-tabs.ts';
import {
  cards,
  downloadCloudFileWithProgress,
  forgetCancelledTransferTask,
  isTransferTaskCancelled,
  reportFailedTransfer,
} from '../../transfers/index.ts';
import type { FilesPageEntry } from '../entries.ts';
import { isNumbered } from '../formats.ts';
import { settleCloudFiles } from './previews.ts';

const DOWNLOAD_MAX_DEPTH = 20;
const DOWNLOAD_MAX_FILES = 2000;

/**
 * One object is passed through the whole recursion, so the limits and the tallies cover all chosen
 * entries together.
 */
interface Walk {
  taskId: string;
  items: (FilesPageEntry & { subdir: string })[];
  /** A limit was hit, or the task was cancelled. */
  skipped: boolean;
  /** The number of folders that could not be listed. */
  failed: number;
}

/**
 * Adds a file to the walk, or lists a folder and calls itself for each child. A file in folder "b"
 * inside a chosen folder "a" gets the subdir "a/b", a file chosen directly gets an empty one.
 */
async function collectDownloadItems(entry: FilesPageEntry, subdir: string, depth: number, walk: Walk): Promise<void> {
  // A function, since the answer can change during each wait.
  const mustStop = () => isTransferTaskCancelled(walk.taskId) || walk.items.length >= DOWNLOAD_MAX_FILES;
  // Depth 20 is still read, depth 21 is skipped. With 2000 files collected, one more entry marks
  // the walk as incomplete.
  if (mustStop() || depth > DOWNLOAD_MAX_DEPTH) walk.skipped = true;
  else if (!entry.isFolder) walk.items.push({ ...entry, subdir });
  else {
    // Slashes in a folder's name would otherwise add levels to the path.
    const inner = [subdir, entry.name.replace(/[\\/]/g, '_')].filter(Boolean).join('/');
    let cursor: string | undefined;
    do {
      const page = await zarn.cloudFiles.list(entry.id, cursor).catch(() => undefined);
      // A rejected call leaves no page, hence no cursor, so the rest of this folder is given up
      // while the walk goes on elsewhere.
      if (!page?.ok) walk.failed += 1;
      for (const child of page?.entries ?? []) await collectDownloadItems(child, inner, depth + 1, walk);
      cursor = page?.nextCursor ?? undefined;
    } while (cursor && !mustStop());
    // A cursor left over means that the loop was stopped with pages still unread.
    if (cursor) walk.skipped = true;
  }
}

/** Downloads the entries under one card with one bar. A folder's files land in a folder of its name. */
export async function downloadEntries(entries: FilesPageEntry[]): Promise<void> {
  const name = entries.length === 1 ? (entries[0]?.name ?? '') : `${entries.length}项`;
  const taskId = cards.begin({ name, total: 1, kind: 'download' });
  const walk: Walk = { taskId, items: [], skipped: false, failed: 0 };
  for (const entry of entries) await collectDownloadItems(entry, '', 0, walk);
  if (forgetCancelledTransferTask(taskId)) return;

  const { items } = walk;
  // Comes after the walk, which is what finds the files inside folders.
  if (!(await settleCloudFiles(items))) return cards.drop(taskId);
  // A single file needs no total over several files.
  const aggregateOf = items.length > 1 ? `${taskId}:all` : undefined;
  if (aggregateOf) {
    cards.beginTransfer(aggregateOf, { taskId, name, kind: 'download' });
    cards.setTransferTotal(
      aggregateOf,
      items.reduce((sum, { size }) => sum + (size ?? 0), 0),
    );
  }
  const paths: string[] = [];
  let label: string | undefined;
  let error = '';
  const failedNames: string[] = [];
  let aggregateBase = 0;
  for (const [index, item] of items.entries()) {
    if (isTransferTaskCancelled(taskId)) break;
    cards.setDone(taskId, index, items.length);
    const { id: fileId, subdir, size: total } = item;
    // Progress is tied to a row just for files that were chosen directly, not for those found
    // inside a folder.
    const rowId = subdir ? undefined : fileId;
    const result = await downloadCloudFileWithProgress({
      taskId,
      rowId,
      fileId,
      name: item.name,
      subdir,
      total,
      aggregateOf,
      aggregateBase,
    });
    if (result.ok) {
      const storedName = fileNameFromPath(result.path);
      // The file in its place has the user's changes, or is another cloud file.
      if (isNumbered(storedName, item.name))
        label ??= `已下载完成：已存在同名文件，「${item.name}」另存为「${storedName}」`;
      paths.push(result.path);
    } else {
      // The last error is the one explained in the report, while the names of all failed files are
      // kept.
      error = result.error;
      failedNames.push(item.name);
    }
    // Counts a failed file too, so the next one starts at its proper place. Sizes of 10, 20 and 30
    // give bases of 0, 10 and 30. An unknown size counts as 0.
    aggregateBase += total ?? 0;
    if (aggregateOf) cards.advanceAggregate(aggregateOf, aggregateBase);
  }
  if (forgetCancelledTransferTask(taskId)) return;
  report(walk, paths, label, error, failedNames);
}

/**
 * Names one problem, the gravest first: failed files, then unreadable folders, then skipped
 * entries. If none applies and no path exists, there was nothing to download.
 */
function report(
  { taskId, items, skipped, failed }: Walk,
  paths: string[],
  label: string | undefined,
  error: string,
  failedNames: string[],
): void {
  // The download folder lies in the user's data folder, where they would not look.
  const [shallowest] = paths.toSorted((a, b) => a.split(/[\\/]/).length - b.split(/[\\/]/).length);
  // Runs after a partial download as well. Of equally shallow paths the first downloaded wins,
  // since the sort is stable.
  if (shallowest) passOn(shallowest, zarn.files.showInFolder).catch(() => undefined);
  if (shallowest && !error && !skipped && !failed) return cards.succeed(taskId, { label, detail: shallowest });
  cards.drop(taskId);
  const count = `（已下载 ${paths.length}/${items.length}）`;
  if (error) {
    const title = shallowest ? `部分文件下载失败${count}` : '下载失败';
    reportFailedTransfer(`${title}：${explainFailure(error)}`, error, failedNames);
  } else if (failed) reportFailedTransfer(`有 ${failed} 个文件夹未能读取，已下载 ${paths.length} 个文件`, '');
  else if (skipped) reportFailedTransfer(`文件过多或层级过深，只下载了 ${paths.length} 个文件`, '');
  else showToast('文件夹里没有可下载的文件', 3000);
}
