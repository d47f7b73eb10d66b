import type { ChatMessage } from '../chat/chat.ts';

export const CLOUD_FILES_ROOT_ID = 'root';
/** The folder under the root that receives uploads without a target. */
export const DRIVE_UPLOAD_FOLDER_NAME = 'PelvoDevu';
export const DRIVE_LIST_PAGE_SIZE = 100;
/** The subfolder of the download folder that a file passes through while it is copied. */
export const COPY_SUBDIR = 'copy-tmp';
/** The subfolder of the download folder with the copies that were sent with messages. */
export const ATTACHED_SUBDIR = 'cloud-drive-attached';

export interface CloudFileEntry {
  id: string;
  name: string;
  isFolder: boolean;
  size: number | null;
  modifiedAt: string | null;
}

export interface CloudFileListPage {
  ok: boolean;
  error?: string;
  authFailed?: true;
  folderId: string;
  entries: CloudFileEntry[];
  nextCursor: string | null;
}

export interface CloudSpaceUsage {
  ok: boolean;
  error?: string;
  authFailed?: true;
  totalBytes: number;
  usedBytes: number;
  availableBytes: number;
  account?: string;
}

export interface CloudListOptions {
  keyword?: string;
  mimeTypes?: string[];
  pageSize?: number;
  orderBy?: string;
}

export interface CloudTransferProgress {
  transferId: string;
  kind: 'download' | 'upload';
  loaded: number;
  total: number | null;
  name?: string;
}

export interface DriveDownloadInput {
  id: string;
  name?: string;
  size?: number | null;
  /**
   * 'open': the copy that the user works on, which keeps their changes until they are saved back. 'restore': the same,
   * after giving up these changes for the drive's version. 'attach': a copy of it for one message. Otherwise the file is
   * downloaded, also with these changes.
   */
  use?: 'open' | 'restore' | 'attach';
  transferId?: string;
  /** Relative to the download folder. */
  subdir?: string;
  /** A file or a folder, in place of the download folder. */
  destPath?: string;
}

export interface DriveUploadInput {
  path: string;
  name?: string;
  parentId?: string;
  transferId?: string;
  /**
   * true: replaces a file of this name. 'changed': replaces the file that the local copy was made from, wherever it is
   * now. 'unchanged': the same, but only if the drive still has the version that the copy was made from. 'beside': stores
   * another file next to that one.
   */
  overwrite?: boolean | 'changed' | 'unchanged' | 'beside';
  /** Fails with `sameName` instead of storing the file under another name. */
  refusesSameName?: boolean;
}

export interface DriveFolderInput {
  name: string;
  parentId?: string;
  reuseIfExists?: boolean;
  renameIfExists?: boolean;
}

export interface DriveFailure {
  ok: false;
  error: string;
  spaceFull?: true;
  sameName?: true;
  networkError?: true;
  /** The file in the drive is not the version that the local copy was made from, or `error` says why it may be another. */
  changedInDrive?: true;
  /** The user has not authorized the drive, or no longer. */
  authFailed?: true;
  /** Another try would fail, too. */
  isFinal?: true;
}

export type DriveResult<T = object> = ({ ok: true } & T) | DriveFailure;
export type DriveDownloadResult = DriveResult<{
  path: string;
  /** The opened copy has changes that the drive lacks, and the drive has others. */
  changedInDrive?: boolean;
  /** The drive hasn't told its version, which may be newer than the copy. */
  isUnchecked?: true;
}>;
export interface DriveRenewal {
  /** Some of the copies were replaced by newer versions. */
  isRenewed: boolean;
  /** The drive may have newer versions of some that were not. */
  mayBeOld: boolean;
}
export type DriveUploadResult = DriveResult<{ fileId: string; name: string }>;
export type DriveFolderResult = DriveResult<{ id?: string; name?: string; reused?: true }>;

export interface CloudDriveAuthState {
  phase: 'idle' | 'pending' | 'authorized' | 'expired' | 'error';
  configured: boolean;
  message?: string;
  subError?: number;
  userCode?: string;
  verificationUrl?: string;
  qrPayload?: string;
  /** When the device code expires or, once authorized, the token. */
  expiresAt?: number;
  scanned?: boolean;
  hostname?: string;
  clientId?: string;
}

/** Returns the copies of drive files that a task has got with its questions. */
export function sentCopiesIn(messages: readonly ChatMessage[]): string[] {
  const blocks = messages.flatMap((message) => (message.role === 'user' ? message.blocks : []));
  const files = blocks.flatMap((block) => (block.type === 'file' && block.url) || []);
  return [...new Set(files)].filter((path) => path.includes(ATTACHED_SUBDIR));
}
