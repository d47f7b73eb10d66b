/*
 * Routes the requests of the cloud drive and turns its errors into replies. The outer handler
 * answers the configuration without a token, passes paths that aren't the drive's own to the
 * device-code module, and gives the rest to serve. That function finds the account behind the
 * bearer token and works on that account's drive, with uploads and downloads handed to their own
 * classes. The control object is shared by all of them and supplies limits, faults and the dialect
 * of the replies.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import {
  DRIVE_CONFIG_KEY,
  DRIVE_FILES_PATH,
  DRIVE_FOLDER_MIME_TYPE,
  DRIVE_SPACE_PATH,
  DRIVE_UPLOAD_PATH,
} from '#shared/drive/protocol';
import { findAccount } from '../accounts.ts';
import type { Backend } from '../backend.ts';
import { type CloudModule, readJson, requestOrigin, requestUrl, sendJson } from '../http.ts';
import { defineService, type ServiceDeps } from '../service.ts';
import { CONTENT_PATH, ContentLinks } from './content-links.ts';
import { type DriveControl, initialDriveControl } from './control.ts';
import { createDeviceAuth } from './device-auth.ts';
import { DriveError, injected, invalid } from './errors.ts';
import { describeEntry, listPage } from './listing.ts';
import { UploadSessions } from './upload-sessions.ts';
import { type DriveEntry, isFolder, type UserDrive } from './user-drive.ts';

export const DRIVE_CONFIG_PATH = '/config/v1/drive';
/** The second-to-last segment is the id of the serving node. */
const SESSION_PATH = '/upload/drive/v1/node-1/files';

/**
 * The cloud drive. It accepts the account's access tokens and those of the device-code authorization. The alternate
 * dialect answers changes with less, sends numbers as text and describes errors in its own way.
 */
export const driveService = defineService({
  control: () => ({ drive: initialDriveControl() }),
  addresses: ({ https }) => ({ driveConfig: https + DRIVE_CONFIG_PATH, drive: https }),
  create: createDrive,
});

function createDrive({ tickets, control, dir, drives }: ServiceDeps<{ drive: DriveControl }> & Backend): CloudModule {
  const deviceAuth = createDeviceAuth(tickets, () => control.drive.auth);
  // Getters are passed instead of the object itself, so a control.drive that is replaced later is
  // still picked up.
  const uploads = new UploadSessions(join(dir, 'drive-uploads'), () => control.drive);
  const links = new ContentLinks(() => control.drive);

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = requestUrl(request);
    // Comes before the token check because the grant in the link is the only permission a download
    // needs.
    if (pathname === CONTENT_PATH) return links.serve(request, response);
    // A missing or malformed header becomes an empty token, which ends in the same 401 as a token
    // without a matching account.
    const token = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1] ?? '';
    const account = findAccount(tickets.check(token, 'access')?.sub);
    if (!account) throw new DriveError(401, 'INVALID_TOKEN');
    const drive = drives.of(account.uid);
    // Ranges leave before the injected statuses are read, so they can't use up a failure meant for
    // the files or the space. They have a fault queue of their own.
    if (pathname === SESSION_PATH) return uploads.handle(drive, searchParams.get('uploadId') ?? '', request, response);

    const { nextStatuses, capacity } = control.drive;
    const { dialect } = control;
    // Taken from the queue only after sign-in, so a request refused with 401 leaves the failure
    // for the next one.
    if (nextStatuses.length > 0) throw injected(nextStatuses.shift()!);
    if (pathname === DRIVE_SPACE_PATH) {
      const { usedSpace } = drive;
      const usual = { storageQuota: { userCapacity: capacity, usedSpace }, user: { displayName: account.nickname } };
      const alternate = { storageQuota: { userCapacity: String(capacity), usedSpace: String(usedSpace) } };
      sendJson(response, 200, dialect === 'alternate' ? alternate : usual);
    } else if (pathname === DRIVE_UPLOAD_PATH) {
      const id = uploads.open(drive, await readJson(request));
      sendJson(response, 200, { uploadUrl: `${requestOrigin(request)}${SESSION_PATH}?uploadId=${id}` });
    } else if (pathname !== DRIVE_FILES_PATH) {
      // The id is whatever follows the files path and its slash.
      await serveEntry(drive, drive.get(pathname.slice(DRIVE_FILES_PATH.length + 1)), request, response);
    } else if (request.method === 'GET') {
      sendJson(response, 200, listPage(drive, searchParams, dialect));
    } else {
      const { fileName, mimeType, parentFolder } = await readJson(request);
      // Accepts a bare id as well as a list: both "root" and ["root"] give "root". A missing
      // parent gives undefined and is refused below.
      const [parent] = [parentFolder].flat();
      if (mimeType !== DRIVE_FOLDER_MIME_TYPE || typeof fileName !== 'string' || typeof parent !== 'string')
        throw invalid();
      sendJson(response, 200, describeEntry(drive.addFolder(fileName, parent), dialect));
    }
  }

  async function serveEntry(
    drive: UserDrive,
    entry: DriveEntry,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const query = requestUrl(request).searchParams;
    const { dialect } = control;
    if (request.method === 'DELETE') {
      drive.remove(entry);
      // The dialects are mirrored here: a deletion answers 200 with an empty object in the
      // alternate one and 204 in the usual one, while a change answers 204 and 200 with the entry.
      if (dialect === 'alternate') sendJson(response, 200, {});
      else response.writeHead(204).end();
    } else if (request.method === 'PATCH') {
      const { fileName = entry.fileName } = await readJson(request);
      const target = query.get('addParentFolder');
      // A move has to name the current parent as the one to remove, so a client with an outdated
      // view is refused. Without a target the entry stays in its folder and is only renamed, and
      // without a name it keeps its own.
      if (typeof fileName !== 'string' || (target && query.get('removeParentFolder') !== entry.parent)) throw invalid();
      const moved = drive.move(entry, target ?? entry.parent, fileName);
      if (dialect === 'alternate') response.writeHead(204).end();
      else sendJson(response, 200, describeEntry(moved, dialect));
    } else if (query.get('form') === 'content') {
      if (isFolder(entry)) throw invalid();
      links.redirect(drive.contentFile(entry.id), entry.size, request, response);
    } else {
      sendJson(response, 200, describeEntry(entry, dialect));
    }
  }

  return {
    async handle(request, response) {
      const { pathname } = requestUrl(request);
      if (pathname === DRIVE_CONFIG_PATH) {
        sendJson(response, 200, { [DRIVE_CONFIG_KEY]: requestOrigin(request) });
        return true;
      }
      const paths = [DRIVE_FILES_PATH, DRIVE_SPACE_PATH, DRIVE_UPLOAD_PATH, SESSION_PATH, CONTENT_PATH];
      // The trailing slash keeps a path that merely begins with the same letters out of the drive.
      // The module's result is returned as it is, so false still tells the caller that nobody
      // answered.
      if (!paths.includes(pathname) && !pathname.startsWith(`${DRIVE_FILES_PATH}/`))
        return deviceAuth.handle(request, response);
      try {
        await serve(request, response);
      } catch (error) {
        // Only refusals by the drive become replies; other errors go on to the caller.
        if (!(error instanceof DriveError)) throw error;
        if (control.dialect === 'alternate') sendJson(response, ...error.inOtherWords());
        else sendJson(response, error.status, error.body);
      }
      return true;
    },
  };
}
