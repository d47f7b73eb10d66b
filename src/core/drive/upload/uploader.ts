/*
 * Uploads local files in ranges and offers the other write operations behind one interface. An
 * upload checks the file on disk, settles the folder and the name, opens an upload session in the
 * drive and sends the ranges in order; the reply to the last one holds the new file's id. Without
 * `overwrite`, a name that is lost to another upload is chosen again. Failures end as results, and
 * an upload session left open is then given up.
 */
import type { Stats } from 'node:fs';
import { findOnDisk } from '#core/base';
import type { DriveFailure, DriveResult } from '#shared/drive/files';
import { DRIVE_UPLOAD_PATH, type DriveUploadRequest, driveContentRange } from '#shared/drive/protocol';
import { DRIVE_FOLDER_MISSING_ERROR } from '#shared/drive/texts';
import { errorMessage } from '#shared/lib/errors';
import { textOf } from '#shared/lib/fields';
import { DRIVE_PARSE_ERROR, bodyFields, parseDriveFileName, parseDriveUploadUrl } from '../rest/replies.ts';
import { type DriveNetwork, type DriveResponse, isOk } from '../rest/request.ts';
import {
  chooseFreeName,
  createFolder,
  ensureDir,
  logFreeName,
  moveEntry,
  removeEntry,
  renameEntry,
} from './entries.ts';
import { type DriveAccess, failure, isSameNameClash, WriteSession } from './session.ts';

/**
 * 32 MiB. A failed request repeats one range at most, not the whole file.
 */
const RANGE_BYTES = 32 * 1024 * 1024;
const RANGE_TIMEOUT_MS = 120_000;
const UPLOAD_CANCELED = '上传已取消';
const IS_TAKEN = { ok: false, error: '云空间里已有同名文件', sameName: true } as const;

interface Upload {
  /** The folder under the root that is used without `parentId`. */
  dirName: string;
  parentId?: string;
  filePath: string;
  fileName: string;
  overwrite?: boolean;
  /**
   * Fails with `sameName` instead of saving under another name.
   */
  refusesSameName?: boolean;
  signal: AbortSignal;
  /** Returns why the file of this name in the folder must not be replaced. It may already be the one that is uploaded. */
  checkReplaced?(folderId: string, mayBeStored: boolean): Promise<DriveFailure | undefined>;
  onProgress?(uploadedBytes: number): void;
}

type Uploaded = DriveResult<{ fileId: string; name: string }>;

/** Writes to the drive. No operation rejects. */
export function createDriveUploader(network: DriveNetwork) {
  // Gives each call its own session without a signal, so these operations make a single attempt,
  // and turns a rejection into a failure.
  function operation<A extends unknown[], T>(run: (session: WriteSession, ...args: A) => Promise<DriveResult<T>>) {
    return (access: DriveAccess, ...args: A): Promise<DriveResult<T>> =>
      run(new WriteSession(network, access), ...args).catch((error: unknown) => ({
        ok: false,
        error: errorMessage(error),
      }));
  }

  async function upload(access: DriveAccess, request: Upload): Promise<Uploaded> {
    // Stays undefined until the drive has opened an upload session, so an earlier failure has
    // nothing to give up.
    let openUrl: string | undefined;
    const session = new WriteSession(network, access, request.signal);
    const result = await uploadFile(session, request, (url) => (openUrl = url)).catch((error: unknown) =>
      request.signal.aborted ? { ok: false as const, error: UPLOAD_CANCELED } : failure(error),
    );
    // Frees the ranges that have arrived. The drive also drops an abandoned session by itself.
    if (!result.ok && openUrl) {
      // Needs a new session, since the upload's signal may be aborted and would stop the request.
      // It isn't awaited, so the result doesn't wait for it, and its own failure is ignored.
      new WriteSession(network, access).send('放弃上传', { method: 'DELETE', url: openUrl }).catch(() => undefined);
    }
    return result;
  }

  return {
    upload,
    createFolder: operation(createFolder),
    removeEntry: operation(removeEntry),
    renameEntry: operation(renameEntry),
    moveEntry: operation(moveEntry),
  };
}

async function uploadFile(session: WriteSession, upload: Upload, onOpened: (url: string) => void): Promise<Uploaded> {
  const file = await findOnDisk(upload.filePath);
  if (file?.isDirectory()) return { ok: false, error: '这是一个文件夹，请逐个上传其中的文件' };
  if (!file?.isFile()) return { ok: false, error: '找不到要上传的文件，它可能已被移动或删除' };
  const folder = await ensureDir(session, upload.parentId, upload.dirName);
  if (!folder.ok) return folder;
  if (upload.overwrite) {
    // Nothing has been sent yet, so a file of this name can't come from this upload. The early
    // check spares sending a large file in vain; `sendFile` checks again before the last bytes.
    const conflict = await upload.checkReplaced?.(folder.id, false);
    return conflict ?? sendFile(session, upload, file, folder.id, upload.fileName, onOpened);
  }
  let clash: { fileName: string; result: Uploaded } | undefined;
  for (;;) {
    const fileName = await chooseFreeName(session, folder.id, upload.fileName, '文件');
    // The list still offers the name that the drive has just refused. Trying it again could go on
    // forever, so the refusal is returned.
    if (fileName === clash?.fileName) return clash.result;
    // Also catches a name taken during the upload: the second round then finds another free name.
    if (upload.refusesSameName && fileName !== upload.fileName) return IS_TAKEN;
    logFreeName(session, fileName, upload.fileName, '文件');
    const result = await sendFile(session, upload, file, folder.id, fileName, onOpened);
    if (result.ok || !result.sameName) return result;
    // Another upload has taken the name meanwhile.
    clash = { fileName, result };
  }
}

async function sendFile(
  session: WriteSession,
  { filePath: path, overwrite, checkReplaced, onProgress }: Upload,
  { size, mtimeMs }: Stats,
  folderId: string,
  fileName: string,
  onOpened: (url: string) => void,
): Promise<Uploaded> {
  // Adds `sameName`, which sends `uploadFile` into another round.
  const fail = (response: DriveResponse, action: string): DriveFailure => ({
    ...session.describeStatus(response, action),
    ...(isSameNameClash(response) && { sameName: true }),
  });
  const json: DriveUploadRequest = { fileName, parentFolder: [folderId], size, ...(overwrite && { overwrite }) };
  const opened = await session.send('新建上传会话', {
    method: 'POST',
    url: `${session.baseUrl}${DRIVE_UPLOAD_PATH}`,
    json,
  });
  if (!isOk(opened)) {
    const refusal = fail(opened, '新建上传会话');
    return opened.status === 404 ? { ...refusal, error: DRIVE_FOLDER_MISSING_ERROR } : refusal;
  }
  const url = textOf(bodyFields(opened.body).uploadUrl);
  if (!url || !parseDriveUploadUrl(url)) return { ok: false, error: DRIVE_PARSE_ERROR };
  // Must come before the first range, so that a failure in any range can give up the session.
  onOpened(url);

  // Kept outside the range loop because the last range may be sent several times. After a lost
  // reply, the file found in the drive may be this upload's own, and the check must not take it
  // for somebody else's change.
  let mayBeStored = false;
  /** Somebody may have saved the file during the upload. */
  async function checkBeforeEnd(): Promise<DriveFailure | undefined> {
    const conflict = await checkReplaced?.(folderId, mayBeStored);
    // From now on, the drive may have the whole file, although its reply is lost.
    if (!conflict) mayBeStored = true;
    return conflict;
  }

  // Has no end condition, since an empty file also needs one request. A file of 70 MiB takes
  // three: 32, 32 and 6 MiB.
  for (let start = 0; ; start += RANGE_BYTES) {
    // `end` is inclusive. For an empty file it is -1, which gives a length of 0, no file range and
    // `end + 1 === size`, so the loop ends after one pass.
    const end = Math.min(start + RANGE_BYTES, size) - 1;
    // A long upload can outlast its token, so each range after the first asks for a fresh one.
    if (start > 0) await session.renewToken();
    // `mtimeMs` is that of the file found at the start, so that all ranges belong to the same
    // state of it. The final check is passed only when overwriting and only with the last range,
    // as the drive stores nothing before that.
    const response = await session.send('上传文件内容', {
      method: 'PUT',
      url,
      headers: { 'Content-Range': driveContentRange(start, end, size), 'Content-Length': String(end - start + 1) },
      fileRange: size > 0 ? { path, start, end, mtimeMs } : undefined,
      // `sent` counts within the range, so the earlier ranges are added.
      onBytes: (sent) => onProgress?.(start + sent),
      timeoutMs: RANGE_TIMEOUT_MS,
      checkBeforeEnd: overwrite && end + 1 === size ? checkBeforeEnd : undefined,
    });
    if (!isOk(response)) return fail(response, '上传文件内容');
    if (end + 1 < size) continue;
    // Without an id, the caller couldn't refer to the file, so the reply counts as unreadable.
    const fileId = textOf(bodyFields(response.body).id);
    return fileId
      ? { ok: true, fileId, name: parseDriveFileName(response.body) ?? fileName }
      : { ok: false, error: DRIVE_PARSE_ERROR };
  }
}
