/**
 * Values of the cloud drive's protocol. It leaves all but `DRIVE_FILES_PATH` open: they were chosen here and must be
 * compared with the real drive. docs/peers.md names the symptom of each wrong one.
 */

export const DRIVE_FOLDER_MIME_TYPE = 'application/vnd.quendra.folder';
export const DRIVE_SPACE_FULL_CODE = 21084031;

/** A file's metadata is at "/ID" under this path, and its content at "/ID?form=content". */
export const DRIVE_FILES_PATH = '/drive/v1/files';
export const DRIVE_SPACE_PATH = '/drive/v1/about';

/**
 * An upload has these steps:
 * 1. POST a `DriveUploadRequest` here. The reply is `{ uploadUrl }`, the address of the session.
 * 2. PUT the ranges to that address in order, each with the "Content-Range" of `driveContentRange`. A range may be sent
 *    again. The reply is 202 `{ received }`, and for the last range 200 `{ id, fileName, size }`.
 * 3. To give up, DELETE the session. The file exists only once its last range has arrived.
 */
export const DRIVE_UPLOAD_PATH = '/upload/drive/v1/files';

export interface DriveUploadRequest {
  fileName: string;
  parentFolder: [string];
  size: number;
  /** Replaces the content of a file of the same name, which keeps its id. */
  overwrite?: boolean;
}

/** `end` is included. An empty file is sent as one range without bytes. */
export function driveContentRange(start: number, end: number, size: number): string {
  return size === 0 ? 'bytes */0' : `bytes ${start}-${end}/${size}`;
}

/** The member of the configuration document that holds the drive's base URL. */
export const DRIVE_CONFIG_KEY = 'driveBaseUrl';

/** Paths on the host of the device-code authorization. */
export const DRIVE_AUTH_PATHS = {
  deviceCode: '/oauth2/v3/device/code',
  token: '/oauth2/v3/device/token',
  page: '/oauth2/v3/device',
};

export const CLOUD_DRIVE_SCOPE = 'openid drive';
