import type { NamedPath } from '#shared/bridge/files';
import { describeCloudEntryError, explainFailure } from '#shared/drive/errors';
import type { DriveFailure } from '#shared/drive/files';
import { DRIVE_FOLDER_MISSING_ERROR } from '#shared/drive/texts';
import { zarn } from '../../bridge/zarn.ts';
import { showToast, userSwitch } from '../../store/index.ts';
import { settleUnsavedFiles } from '../../store/unsaved-tabs.ts';
import {
  cancelTransferTask,
  cards,
  failureOf,
  forgetCancelledTransferTask,
  isTransferTaskCancelled,
  reportFailedTransfer,
  uploadCloudFileWithProgress,
  warnToast,
} from '../../transfers/index.ts';
import type { FilesPageEntry } from '../entries.ts';
import { isNumbered } from '../formats.ts';
import { askToOverwrite } from '../overwrite-question.tsx';
import { ROOT_CRUMB } from './browsing.ts';
import { browsing, ensureCloudSpace, finishTransfer, handleSpaceFull, usePage } from './page.ts';

const DROP_MAX_DEPTH = 20;
/** Long enough to read where a file is now. */
const MOVED_TOAST_MS = 6000;

type UploadItem = Omit<Parameters<typeof uploadCloudFileWithProgress>[0], 'taskId'>;
/** A file that may have unsaved changes. */
type LocalItem = Omit<UploadItem, 'path'> & NamedPath;

interface StoredFile {
  id: string;
  name: string;
  parentId: string | undefined;
}

/** 'stopped': the user cancelled or the drive is full. 'failed': some files failed, which was reported. */
type UploadOutcome = 'uploaded' | 'failed' | 'stopped';

/** The drive may have stored a file under another name, and not only because the name was taken. */
function successLabel(name: string, storedName: string): string | undefined {
  if (!storedName || storedName === name) return undefined;
  return isNumbered(storedName, name)
    ? `已成功上传：云空间里已存在同名文件，另存为「${storedName}」`
    : `已成功上传，在云空间里的名称是「${storedName}」`;
}

/**
 * What happens if the cloud already has a file of the same name. A single file gets another name. Of several, such as
 * those of a folder, the old ones would pass for the new ones, so the user is asked once for all.
 */
class SameNames {
  #overwrite: boolean | undefined;

  constructor(isSingle: boolean) {
    this.#overwrite = isSingle ? false : undefined;
  }

  /** Returns undefined if the user cancels. */
  async upload(item: UploadItem & { taskId: string }) {
    if (this.#overwrite !== undefined) return uploadCloudFileWithProgress({ ...item, overwrite: this.#overwrite });
    const result = await uploadCloudFileWithProgress({ ...item, refusesSameName: true });
    if (result.ok || !result.sameName) return result;
    const choice = await askToOverwrite(
      '云空间里已有同名文件',
      `云空间里已有「${item.name}」。「覆盖」会用这次上传的文件替换它，「另存为」会把这次上传的存成另一个文件。其他同名文件也会这样处理。`,
    );
    if (!choice) return undefined;
    this.#overwrite = choice === 'overwrite';
    return uploadCloudFileWithProgress({ ...item, overwrite: this.#overwrite });
  }
}

interface UploadOptions {
  sameNames?: SameNames;
  onBegin?(taskId: string): void;
  report?: typeof reportFailedTransfer;
}

/** Uploads the files one by one under one card. */
async function uploadAll(
  files: LocalItem[],
  titleOf: (progress: string | undefined, error: string) => string,
  { sameNames = new SameNames(files.length === 1), onBegin, report = reportFailedTransfer }: UploadOptions = {},
): Promise<UploadOutcome> {
  const paths = await settleUnsavedFiles(files.map(({ path }) => path));
  if (!paths) return 'stopped';
  const items = files.map((file, index): UploadItem => ({ ...file, path: paths[index]! }));
  const [first] = items;
  if (!first) return 'uploaded';
  const taskId = cards.begin({
    name: items.length > 1 ? `${items.length}个文件` : first.name || '文件',
    total: items.length,
  });
  onBegin?.(taskId);
  let storedName = '';
  let failure: ReturnType<typeof failureOf> | undefined;
  const missing = new Set(items);
  for (const [index, item] of items.entries()) {
    if (isTransferTaskCancelled(taskId) || failure?.spaceFull) break;
    if (item.rowId) usePage.setState({ uploadingId: item.rowId });
    const result = await sameNames.upload({ ...item, taskId });
    if (result?.ok) {
      missing.delete(item);
      storedName = result.name;
    } else if (result) failure = result;
    else cancelTransferTask(taskId);
    cards.setDone(taskId, index + 1);
  }
  finishTransfer();
  if (forgetCancelledTransferTask(taskId)) return 'stopped';
  if (!failure) {
    cards.succeed(taskId, { label: items.length === 1 ? successLabel(first.name, storedName) : undefined });
    return 'uploaded';
  }
  cards.drop(taskId);
  const names = Array.from(missing, ({ name }) => name);
  const landed = items.length - missing.size;
  const progress = landed > 0 ? `（已上传 ${landed}/${items.length}）` : undefined;
  if (failure.spaceFull) {
    handleSpaceFull();
    // The dialog doesn't say where to go on.
    if (progress) report(`云空间已满，部分文件未上传${progress}`, failure.error, names);
    return 'stopped';
  }
  report(titleOf(progress, failure.error), failure.error, names);
  return 'failed';
}

const retryTitle = (progress: string | undefined) =>
  progress ? `部分文件上传失败，请重试${progress}` : '文件上传失败，请重试';

function uploadFilesToCloudFolder(
  parentId: string,
  files: NamedPath[],
  options?: UploadOptions,
): Promise<UploadOutcome> {
  return uploadAll(
    files.map((file) => ({ ...file, parentId })),
    retryTitle,
    options,
  );
}

export async function uploadChosenFiles(): Promise<void> {
  if (!ensureCloudSpace()) return;
  const { id } = browsing.currentFolder();
  const files = await zarn.files.select().catch(() => void warnToast('无法打开文件选择窗口，请重试'));
  if (files) await uploadFilesToCloudFolder(id, files);
}

function failureTitle(progress: string | undefined, error: string): string {
  const { known, message } = describeCloudEntryError(error);
  return known ? `${progress ? `部分文件上传失败${progress}` : '文件上传失败'}：${message}` : retryTitle(progress);
}

/** Uploads local files to the drive's upload folder. */
export async function uploadToCloud(entries: FilesPageEntry[]): Promise<void> {
  const items = entries.flatMap(({ id, name, size, localPath }) =>
    localPath ? { rowId: id, name, path: localPath, total: size } : [],
  );
  if (items.length === 0) return;
  if (usePage.getState().uploadingId) return showToast('正在上传其他文件，请稍后再试');
  if (!ensureCloudSpace()) return;
  await uploadAll(items, failureTitle);
  usePage.setState({ uploadingId: '' });
}

/**
 * Uploads the local copy of a cloud file. Returns the stored file, or the failure if it might replace another version
 * than the one that was opened. The user is told about any other failure.
 */
export async function saveBackToCloud(file: LocalItem): Promise<StoredFile | DriveFailure | undefined> {
  const [path] = (await settleUnsavedFiles([file.path])) ?? [];
  if (!path || !ensureCloudSpace()) return undefined;
  const item = { ...file, path };
  const taskId = cards.begin({ name: item.name, total: 1 });
  let { parentId } = item;
  let result = await uploadCloudFileWithProgress({ ...item, taskId });
  const isFolderGone = !result.ok && result.error === DRIVE_FOLDER_MISSING_ERROR;
  if (isFolderGone && !isTransferTaskCancelled(taskId)) {
    parentId = ROOT_CRUMB.id;
    result = await uploadCloudFileWithProgress({ ...item, parentId, overwrite: false, taskId });
  }
  if (forgetCancelledTransferTask(taskId)) return undefined;
  if (result.ok) {
    finishTransfer();
    const { fileId: id, name } = result;
    const label = isFolderGone
      ? `原来的文件夹已不存在，「${name}」存到了「${ROOT_CRUMB.name}」`
      : successLabel(item.name, name);
    if (label) {
      // The user may be leaving the page, and the card would go with it.
      cards.drop(taskId);
      showToast(label, MOVED_TOAST_MS);
    } else cards.succeed(taskId);
    return { id, name, parentId };
  }
  cards.drop(taskId);
  if (result.changedInDrive) return result;
  if (result.spaceFull) handleSpaceFull();
  else reportFailedTransfer(failureTitle(undefined, result.error), result.error, [item.name]);
  return undefined;
}

interface Targets {
  files: NamedPath[];
  folders: NamedPath[];
}

async function collectDroppedTargets(dropped: File[]): Promise<Targets> {
  const targets: Targets = { files: [], folders: [] };
  const seen = new Set(['']);
  for (const file of dropped) {
    const path = (await zarn.files.pathForDrop(file).catch(() => '')).trim();
    if (seen.has(path)) continue;
    seen.add(path);
    const name = file.name.trim() || (path.split(/[\\/]/).at(-1) ?? '');
    const isFolder = (await zarn.localFs.listDirectory(path, { limit: 1 }).catch(failureOf)).ok;
    targets[isFolder ? 'folders' : 'files'].push({ name, path });
  }
  return targets;
}

/** Hidden entries are left out: the drive would get them without their dot, and they often hold keys or caches. */
async function listLocalFolder(path: string): Promise<(Targets & { hidden: string[] }) | undefined> {
  const targets: Targets & { hidden: string[] } = { files: [], folders: [], hidden: [] };
  for (let offset: number | undefined = 0; offset !== undefined;) {
    const page: Awaited<ReturnType<typeof zarn.localFs.listDirectory>> = await zarn.localFs
      .listDirectory(path, { offset, withHidden: true })
      .catch(failureOf);
    // The listing of a very large folder stops advancing.
    if (!page.ok || (page.truncated && (page.nextOffset ?? offset) === offset)) return undefined;
    for (const entry of page.entries) {
      if (entry.name.startsWith('.')) targets.hidden.push(entry.name);
      else targets[entry.kind === 'directory' ? 'folders' : 'files'].push({ name: entry.name, path: entry.path });
    }
    offset = page.nextOffset;
  }
  return targets;
}

/** Uploads what was dropped into the current folder. A dropped folder merges into a cloud folder of the same name. */
export async function uploadDroppedTargets(dropped: File[]): Promise<void> {
  const { signal } = userSwitch.user;
  const target = browsing.currentFolder().id;
  const reusedDirs: string[] = [];
  const problems: string[] = [];
  const hidden: string[] = [];
  const failures: Parameters<typeof reportFailedTransfer>[] = [];
  let folderCard = '';

  /** Keeps the finished cards of many small folders from piling up. */
  function replaceFolderCard(taskId: string): void {
    if (folderCard) cards.drop(folderCard);
    folderCard = taskId;
  }

  /** Returns false once the whole drop has to stop. */
  async function upload(parentId: string, { files, folders }: Targets, depth: number): Promise<boolean> {
    if (signal.aborted) return false;
    const outcome = await uploadFilesToCloudFolder(parentId, files, {
      sameNames,
      onBegin: depth > 0 ? replaceFolderCard : undefined,
      report: (...failure) => void failures.push(failure),
    });
    if (outcome === 'stopped') return false;
    for (const { name, path } of folders) {
      // A link may lead in a circle.
      const content = depth < DROP_MAX_DEPTH ? await listLocalFolder(path) : undefined;
      if (signal.aborted) return false;
      if (!content) {
        problems.push(`文件夹「${name}」上传失败：无法读取，或内容过多、层级过深`);
        continue;
      }
      const folder = await zarn.cloudFiles.createFolder({ parentId, name, reuseIfExists: true }).catch(failureOf);
      if (!folder.ok) {
        problems.push(`文件夹「${name}」上传失败：${explainFailure(folder.error)}`);
        if (!folder.spaceFull) continue;
        handleSpaceFull();
        return false;
      }
      hidden.push(...content.hidden.map((each) => `${name}/${each}`));
      if (folder.reused) reusedDirs.push(name);
      if (!(await upload(folder.id ?? parentId, content, depth + 1))) return false;
    }
    return true;
  }

  const targets = await collectDroppedTargets(dropped);
  if (targets.files.length + targets.folders.length === 0) return warnToast('只能上传这台电脑上的文件');
  const sameNames = new SameNames(targets.files.length === 1 && targets.folders.length === 0);
  const isComplete = await upload(target, targets, 0);
  if (signal.aborted) return;
  const [failure] = failures;
  if (failure) {
    // Once for all folders, of which there may be hundreds.
    const title = failures.length > 1 ? '部分文件上传失败，请重试' : failure[0];
    const names = failures.flatMap(([, , own = []]) => own);
    reportFailedTransfer(title, failure[1], names);
  }
  if (targets.folders.length === 0) return;
  finishTransfer();
  if (problems[0]) reportFailedTransfer(problems[0], problems.join('\n'));
  // A warning matters more than the notices below.
  if (!isComplete || problems[0] || failure) return;
  if (hidden.length > 0)
    warnToast(`已跳过 ${hidden.length} 个以「.」开头的隐藏文件或文件夹`, hidden.slice(0, 10).join('、'));
  else if (reusedDirs[0]) showToast(`已合并到云空间里的同名文件夹「${reusedDirs[0]}」`, 3000);
}
