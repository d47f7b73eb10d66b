import type {
  CloudDriveAuthState,
  CloudFileListPage,
  CloudListOptions,
  CloudSpaceUsage,
  CloudTransferProgress,
  DriveDownloadInput,
  DriveDownloadResult,
  DriveFolderInput,
  DriveFolderResult,
  DriveRenewal,
  DriveResult,
  DriveUploadInput,
  DriveUploadResult,
} from '../drive/files.ts';
import { operation, push } from './define.ts';
import type { SettledPath } from './files.ts';

/** The user's cloud drive. Failures are returned, not thrown. */
export const cloudFiles = {
  list: operation<(folderId?: string, cursor?: string, options?: CloudListOptions) => Promise<CloudFileListPage>>(),
  space: operation<() => Promise<CloudSpaceUsage>>(),
  download: operation<(input: DriveDownloadInput) => Promise<DriveDownloadResult>>(),
  upload: operation<(input: DriveUploadInput & { path: SettledPath }) => Promise<DriveUploadResult>>(),
  /**
   * Brings the copies that were sent with messages to the present versions of their files. Ignores other paths. The agent of
   * a local task works on the copies themselves, so they stay as they are while it does: it may write back what it has read
   * before.
   */
  renewAttached: operation<(paths: string[], localTaskId?: string) => Promise<DriveRenewal>>(),
  /** Returns whether the file is a copy of a cloud file with changes that the cloud lacks. */
  hasLocalChanges: operation<(path: string) => Promise<boolean>>(),
  /** Returns once where the user's versions are of files that are gone from the drive. */
  takeOrphans: operation<() => Promise<string[]>>(),
  /** Returns whether a running transfer was aborted. */
  cancelUpload: operation<(transferId: string) => Promise<boolean>>(),
  cancelDownload: operation<(transferId: string) => Promise<boolean>>(),
  createFolder: operation<(input: DriveFolderInput) => Promise<DriveFolderResult>>(),
  remove: operation<(input: { id: string }) => Promise<DriveResult>>(),
  rename: operation<(input: { id: string; name: string }) => Promise<DriveResult<{ name: string }>>>(),
  transferProgress: push<CloudTransferProgress>(),

  /** Resolves once the QR code is ready or the authorization has failed. */
  authorize: operation<() => Promise<CloudDriveAuthState>>(),
  cancelAuthorize: operation<() => Promise<void>>(),
  signOut: operation<() => Promise<void>>(),
  getAuthorizeState: operation<() => Promise<CloudDriveAuthState>>(),
  authorizeState: push<CloudDriveAuthState>(),
};
