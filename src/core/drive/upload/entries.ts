/*
 * Carries out the single steps of writing to the drive: listing, finding, creating, renaming,
 * moving and deleting entries. They all send through the caller's `WriteSession` and turn the
 * reply into a result, so a refusal by the drive comes back as `ok: false` while a broken
 * connection is thrown. Both ways of making a folder post first and look for a clash only after a
 * refusal, since another writer can take a name between a look-up and the post. An upload calls
 * `ensureDir` for its folder and then `chooseFreeName` for its file name.
 */
import {
  CLOUD_FILES_ROOT_ID,
  DRIVE_LIST_PAGE_SIZE,
  type DriveFolderInput,
  type DriveResult,
} from '#shared/drive/files';
import { DRIVE_FOLDER_MIME_TYPE } from '#shared/drive/protocol';
import { DRIVE_FOLDER_MISSING_ERROR } from '#shared/drive/texts';
import { textOf, textsOf } from '#shared/lib/fields';
import { appendNameSuffix, splitFileName } from '../file-names.ts';
import { nextAvailableCloudName } from '../rest/names.ts';
import {
  bodyFields,
  parseDriveFileName,
  parseDriveFirstEntry,
  parseDriveFolderId,
  parseDriveListPage,
} from '../rest/replies.ts';
import { type DriveResponse, isOk } from '../rest/request.ts';
import {
  buildDriveCreateFolderUrl,
  buildDriveEntryUrl,
  buildDriveFindChildUrl,
  buildDriveListUrl,
  buildDriveMoveUrl,
} from '../rest/urls.ts';
import { isSameNameClash, type WriteSession } from './session.ts';

// The service has checked the ids and names that these operations receive. All of them throw on a network failure.

const SIBLING_PAGES = 3;
/**
 * Counts the look-ups, not the names. If files hold all five names looked up, from the plain one
 * to the one with suffix 4, the name with suffix 5 is posted without a look-up.
 */
const UPLOAD_FOLDER_TRIES = 5;

/**
 * Collects the names that could collide with `name`, searching by its first part as
 * `splitFileName` cuts it. Undefined means that a page couldn't be read, which the caller must
 * tell apart from an empty list.
 */
async function listSiblingNames(session: WriteSession, folderId: string, name: string): Promise<string[] | undefined> {
  const options = { keyword: splitFileName(name)[0], pageSize: DRIVE_LIST_PAGE_SIZE };
  const names: string[] = [];
  let cursor: string | undefined;
  // The first page has no cursor yet, so `count === 0` lets it through. Later pages need a cursor,
  // and the loop ends after three pages even if there are more.
  for (let count = 0; count === 0 || (cursor && count < SIBLING_PAGES); count += 1) {
    const response = await session.send('查询同名列表', {
      url: buildDriveListUrl(session.baseUrl, folderId, cursor, options),
    });
    const page = isOk(response) && parseDriveListPage(response.body);
    // Drops the pages read so far, because a partial list after a failure would look like a
    // complete one.
    if (!page) return undefined;
    names.push(...page.entries.map((entry) => entry.name));
    cursor = page.nextCursor ?? undefined;
  }
  return names;
}

/** Returns a name that the folder doesn't hold yet, or the given one if the folder can't be read. */
export async function chooseFreeName(
  session: WriteSession,
  folderId: string,
  name: string,
  kind: '文件' | '文件夹',
): Promise<string> {
  const siblings = await listSiblingNames(session, folderId, name);
  if (!siblings) session.warn(`查询同名列表失败，本次${kind}按原名「${name}」创建`);
  // With no siblings known, nothing collides and the name stays as it is. The drive still has the
  // last word when the entry is created.
  return nextAvailableCloudName(name, siblings ?? []);
}

export function logFreeName(session: WriteSession, free: string, name: string, kind: '文件' | '文件夹'): void {
  if (free !== name) session.info(`目标目录已有同名条目，本次${kind}另存为「${free}」（原名「${name}」）`);
}

function findChild(session: WriteSession, folderId: string, name: string) {
  return session.send('查询云空间目录', { url: buildDriveFindChildUrl(session.baseUrl, folderId, name) });
}

/** Returns the entry that has kept a folder from being created, if there is one. */
async function findClash(session: WriteSession, response: DriveResponse, folderId: string, name: string) {
  // The look-up costs a request, so it is made only if the refusal speaks of a name clash.
  const lookup = isSameNameClash(response) && (await findChild(session, folderId, name));
  // Null covers three cases: no clash, a failed look-up and an entry that is no longer there.
  return lookup && isOk(lookup) ? parseDriveFirstEntry(lookup.body) : null;
}

function postFolder(session: WriteSession, parentId: string, fileName: string) {
  const json = { parentFolder: [parentId], fileName, mimeType: DRIVE_FOLDER_MIME_TYPE };
  return session.send('创建云空间目录', { method: 'POST', url: buildDriveCreateFolderUrl(session.baseUrl), json });
}

/**
 * Creates a folder and, on a clash, either reuses the existing one or reports it. `sameName` in
 * the failure lets the caller tell a clash from other refusals.
 */
export async function createFolder(
  session: WriteSession,
  { parentId, name, reuseIfExists, renameIfExists }: DriveFolderInput & { parentId: string },
): Promise<DriveResult<{ id?: string; name?: string; reused?: true }>> {
  // Reuse wins if both flags are set: a free name would avoid the very folder that is to be merged
  // into.
  const finalName = renameIfExists && !reuseIfExists ? await chooseFreeName(session, parentId, name, '文件夹') : name;
  logFreeName(session, finalName, name, '文件夹');
  const response = await postFolder(session, parentId, finalName);
  // The id may be undefined here if the reply lacks it, which the result type allows. `ensureDir`
  // can't accept that, as it needs the id to go on.
  if (isOk(response)) return { ok: true, id: parseDriveFolderId(response.body), name: finalName };
  const existing = await findClash(session, response, parentId, name);
  if (!existing) {
    const refusal = session.describeStatus(response, '创建云空间文件夹', false);
    // The parent is the only folder that the request refers to, so a 404 is reported as a missing
    // folder.
    return response.status === 404 ? { ...refusal, error: DRIVE_FOLDER_MISSING_ERROR } : refusal;
  }
  // A file of this name can't be merged into, so it is refused even if reuse is asked for.
  if (!existing.isFolder || !reuseIfExists) {
    return { ok: false, error: existing.isFolder ? '已存在同名文件夹' : '已存在同名文件', sameName: true };
  }
  session.info(`云空间已有同名目录「${name}」id=${existing.id}，按合并处理复用该目录`);
  return { ok: true, id: existing.id, reused: true };
}

export async function removeEntry(session: WriteSession, fileId: string): Promise<DriveResult> {
  const action = '删除云空间条目';
  const url = buildDriveEntryUrl(session.baseUrl, fileId);
  const response = await session.send(action, { method: 'DELETE', url, headers: { Accept: 'application/json' } });
  return isOk(response) ? { ok: true } : session.describeStatus(response, action);
}

export async function renameEntry(
  session: WriteSession,
  fileId: string,
  fileName: string,
): Promise<DriveResult<{ name: string }>> {
  const action = '重命名云空间条目';
  const url = buildDriveEntryUrl(session.baseUrl, fileId);
  const response = await session.send(action, { method: 'PATCH', url, json: { fileName } });
  // The drive may answer with a name of its own; without one, the requested name counts as the new
  // one.
  return isOk(response)
    ? { ok: true, name: parseDriveFileName(response.body) ?? fileName }
    : session.describeStatus(response, action);
}

export async function moveEntry(
  session: WriteSession,
  fileId: string,
  target: string,
  source: string,
): Promise<DriveResult<{ name?: string }>> {
  const action = '移动云空间条目';
  const url = buildDriveMoveUrl(session.baseUrl, fileId, target, source);
  const response = await session.send(action, { method: 'PATCH', url, json: { parentFolder: [target] } });
  if (!isOk(response)) return session.describeStatus(response, action);
  const parents = textsOf(bodyFields(response.body).parentFolder);
  // A reply without parents is accepted as success. Only a list that is present and lacks the
  // target contradicts the move.
  if (parents.length > 0 && !parents.includes(target))
    return { ok: false, error: '移动失败：服务端返回的父目录与目标不一致' };
  return { ok: true, name: parseDriveFileName(response.body) };
}

/** Returns the target folder of an upload. If a file has taken the default folder's name, the next name is used. */
export async function ensureDir(
  session: WriteSession,
  parentId: string | undefined,
  dirName: string,
): Promise<DriveResult<{ id: string }>> {
  // A given folder is used without asking the drive. If it doesn't exist, that shows only when the
  // upload session is opened.
  const given = textOf(parentId);
  if (given) return { ok: true, id: given };
  let name = dirName;
  for (let number = 1; number <= UPLOAD_FOLDER_TRIES; number += 1) {
    const lookup = await findChild(session, CLOUD_FILES_ROOT_ID, name);
    // A 404 means that there is no such entry, so the folder can be created. Other failures say
    // nothing about the name and end the search.
    if (!isOk(lookup) && lookup.status !== 404) return session.describeStatus(lookup, '查询云空间目录');
    const existing = isOk(lookup) && parseDriveFirstEntry(lookup.body);
    if (!existing) break;
    if (existing.isFolder) return { ok: true, id: existing.id };
    // The suffix goes on `dirName`, not on the last name tried, so that suffixes don't pile up.
    name = appendNameSuffix(dirName, number);
  }
  const response = await postFolder(session, CLOUD_FILES_ROOT_ID, name);
  if (!isOk(response)) {
    // Another upload may just have created it.
    const existing = await findClash(session, response, CLOUD_FILES_ROOT_ID, name);
    // Only a folder can take the upload. If a file has won the name, the refusal of the post is
    // reported.
    return existing?.isFolder ? { ok: true, id: existing.id } : session.describeStatus(response, '创建云空间目录');
  }
  const id = parseDriveFolderId(response.body);
  if (!id) return { ok: false, error: '云空间目录创建成功但响应缺少 id' };
  session.info(`已在云空间根目录创建「${name}」目录 id=${id}`);
  return { ok: true, id };
}
