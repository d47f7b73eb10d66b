/*
 * Answers questions about folders, files and capacity by sending authorized requests to the drive.
 * The methods hand a URL builder to `read`, which gets the token and the base URL, sends the
 * request and returns either a body or a failure with text for the user. The body then goes to a
 * parser. Failed replies are returned as values, except that `file` throws when the answer isn't
 * the drive's.
 */
import {
  CLOUD_FILES_ROOT_ID,
  type CloudFileListPage,
  type CloudListOptions,
  type CloudSpaceUsage,
  DRIVE_UPLOAD_FOLDER_NAME,
} from '#shared/drive/files';
import { DRIVE_SPACE_PATH } from '#shared/drive/protocol';
import { DRIVE_FOLDER_MISSING_ERROR, DRIVE_NETWORK_ERROR } from '#shared/drive/texts';
import { ZarnError } from '#shared/lib/errors';
import { sortCloudEntries } from './names.ts';
import {
  DRIVE_PARSE_ERROR,
  type DriveFile,
  describeDriveStatusError,
  isDriveReply,
  parseDriveFile,
  parseDriveFirstEntry,
  parseDriveListPage,
  parseDriveSpace,
  type ReadFailure,
  spaceFailure,
} from './replies.ts';
import { formatDriveAuthorization, isOk } from './request.ts';
import type { DriveTokenProvider, DriveTransport } from './transport.ts';
import { buildDriveFileUrl, buildDriveFindChildUrl, buildDriveListUrl } from './urls.ts';

interface ProviderDeps {
  transport: DriveTransport;
  tokenProvider: DriveTokenProvider;
  baseUrlProvider(): Promise<string>;
}

export type DriveProvider = ReturnType<typeof createDriveCloudFilesProvider>;

/** Reads folder pages, what the drive knows about a file, and the drive's capacity. */
export function createDriveCloudFilesProvider({ transport, tokenProvider, baseUrlProvider }: ProviderDeps) {
  /** Retries a 401 once with a refreshed token. */
  async function read(
    action: Parameters<typeof describeDriveStatusError>[1],
    urlOf: (base: string) => string,
    force = false,
  ): Promise<{ body: string } | ReadFailure> {
    const access = await tokenProvider(force ? { force } : undefined);
    if (access.token === null) return { error: access.error, authFailed: true };
    try {
      const headers = { Authorization: formatDriveAuthorization(access.token) };
      const response = await transport({ url: urlOf(await baseUrlProvider()), headers });
      // `force` is true on the second run, so another 401 isn't retried but becomes an
      // authorization failure below. The `await` keeps a rejection of the second token request
      // inside this `try`.
      if (response.status === 401 && !force) return await read(action, urlOf, true);
      if (!isOk(response)) return describeDriveStatusError(response.status, action);
      // A success status alone isn't enough, since a portal's HTML page may come with 200.
      return isDriveReply(response.body) ? response : { error: DRIVE_PARSE_ERROR };
    } catch (error) {
      // Only a `ZarnError` has a message meant for the user; others are replaced by the general
      // network text.
      return { error: error instanceof ZarnError ? error.message : DRIVE_NETWORK_ERROR };
    }
  }

  /** Returns a file without a version if it is gone. */
  async function describe(id: string): Promise<DriveFile | ReadFailure> {
    const reply = await read('entry', (base) => buildDriveFileUrl(base, id));
    if ('body' in reply) return parseDriveFile(reply.body);
    // A 404 for an entry arrives as this error text. With `modifiedAt` null, neither
    // `isSameVersion` nor `isOtherVersion` is true for the result.
    return reply.error === DRIVE_FOLDER_MISSING_ERROR ? { size: null, modifiedAt: null } : reply;
  }

  return {
    describe,

    async list(id = '', cursor?: string, options?: CloudListOptions): Promise<CloudFileListPage> {
      const folderId = id.trim() || CLOUD_FILES_ROOT_ID;
      const reply = await read('list', (base) => buildDriveListUrl(base, folderId, cursor, options));
      // False if the read failed and null if the body holds no page. Both end in the failure
      // below, and the second gets the parse error.
      const page = 'body' in reply && parseDriveListPage(reply.body);
      if (!page) {
        const failure = 'error' in reply ? reply : { error: DRIVE_PARSE_ERROR };
        return { ok: false, ...failure, folderId, entries: [], nextCursor: null };
      }
      // An order that the caller asked for is kept as the drive sent it. Otherwise the sorting
      // covers this page only, so entries of separate pages aren't in order with each other.
      const entries = options?.orderBy
        ? page.entries
        : sortCloudEntries(page.entries, { pinFolderName: DRIVE_UPLOAD_FOLDER_NAME });
      return { ok: true, folderId, entries, nextCursor: page.nextCursor };
    },

    /**
     * The same for callers that go on without the description: returns undefined if the drive doesn't give it. Throws if
     * something else answers, which could serve no file either.
     */
    async file(id: string): Promise<DriveFile | undefined> {
      const file = await describe(id);
      if (!('error' in file)) return file;
      // Only this error shows that the answer came from something else. Other failures, such as a
      // refused login or a lost connection, give undefined.
      if (file.error === DRIVE_PARSE_ERROR) throw new ZarnError(file.error, 'NOT_THE_DRIVE');
      return undefined;
    },

    /** Returns the id of the folder's entry with this name, or null if there is none. */
    async child(folderId: string, name: string): Promise<{ id: string | null } | ReadFailure> {
      const reply = await read('entry', (base) => buildDriveFindChildUrl(base, folderId, name));
      // A null id means that the drive answered without a match, which callers can tell from a
      // failed read.
      return 'body' in reply ? { id: parseDriveFirstEntry(reply.body)?.id ?? null } : reply;
    },

    async space(): Promise<CloudSpaceUsage> {
      const reply = await read('space', (base) => `${base}${DRIVE_SPACE_PATH}`);
      return 'body' in reply ? parseDriveSpace(reply.body) : spaceFailure(reply);
    },
  };
}
