export { createDrive, type Drive } from './create-drive.ts';
export { driveFolders } from './service/folders.ts';
export { uploadFileToQuarn } from './quarn-upload.ts';
export {
  DOWNLOAD_CANCELED,
  createCloudFileDownloader,
  isLinkExpired,
  type CloudDownloadRequest,
  type CloudDownloadResult,
  type DownloadCloudFile,
} from './download/downloader.ts';
export { moveToFreeName } from './download/free-name.ts';
export { LocalCopies, keptDownloads, sweepOpenedCopies } from './service/local-copies.ts';
export { NAME_SUFFIX, appendNameSuffix, sanitizeFileName, splitFileName } from './file-names.ts';
