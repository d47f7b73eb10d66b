import type { Result } from '../bridge/app.ts';
import type { PreviewKind } from './preview-kinds.ts';

export interface PageOptions {
  offset?: number;
  limit?: number;
}

export interface LocalPageOptions extends PageOptions {
  /** Also lists the names that start with a dot. */
  withHidden?: boolean;
}

interface FolderEntry {
  name: string;
  kind: 'directory' | 'file';
  /** In bytes. Only files have a size and a modification time. */
  size?: number;
  /** ISO 8601 in UTC. */
  modifiedAt?: string;
}

/** One page of a folder listing. `nextOffset` is the start of the next page. */
export type FolderPage<Entry> = Result<{ entries: Entry[]; nextOffset?: number; truncated?: true }>;

/** `relativePath` uses "/" on every platform. */
export type DirectoryListing = FolderPage<FolderEntry & { relativePath: string }>;
export type LocalListing = FolderPage<FolderEntry & { path: string }>;

export interface FoundFile {
  name: string;
  relativePath: string;
  path: string;
  size?: number;
  modifiedAt?: string;
}

export interface LocatedFile {
  path: string;
  /** Only its name speaks for it, and others may have the same. */
  isGuess?: true;
  isFolder?: true;
}

export interface NewFile {
  path: string;
  createdAt: number;
}

export type FileSearchResult = Result<{ entries: FoundFile[]; truncated?: true }>;

/** Of a file that is sent with a message. */
export const MAX_ATTACHMENT_BYTES = 500 * 1024 * 1024;

export const DOWNLOAD_RUNNING_TEXT = '下载进行中，请稍候';

export type CloudUploadResult =
  | { ok: true; fileId: string; fileUrl: string; name: string; mimeType?: string }
  /** `isFinal` means that another attempt would fail too, because the file is too large. */
  | { ok: false; error: string; isFinal?: boolean };

/** A file of this computer that a cloud task has delivered, or got with a question. */
export interface CloudTaskFile {
  /** What the cloud agent calls it. */
  name: string;
  path: string;
  /** Whether the cloud agent lacks its present content. */
  isChanged: boolean;
}

/** Shown for a file that was open, or that a link names. */
export const FILE_GONE = '文件已被移动、改名或删除';

export interface FileRefusal {
  ok: false;
  error: string;
  /** There is no file at the path. */
  isGone?: boolean;
}

export interface FilePreview {
  ok: true;
  kind: PreviewKind;
  /** Plain text for the kind "text" and base64 otherwise. */
  content: string;
  mime?: string;
  /** The name of the encoding in which a text was read if it may have another one. */
  doubtfulEncoding?: string;
  /** This is a Word document whose PDF may be ready later. */
  isPdfPending?: true;
}

export type FilePreviewResult = FilePreview | FileRefusal;

/** `mtimeMs` identifies the version that was read. `readOnly` says why the file may not be changed. */
export type EditorFileReadResult = { ok: true; content: string; mtimeMs: number; readOnly?: string } | FileRefusal;

export interface EditorFileWriteRequest {
  base64: string;
  /** The write fails with a conflict if the file has a different modification time. */
  expectedMtimeMs?: number;
  /**
   * Copies the current content to a file in the same folder. Each save replaces the backup of the one before, but never
   * one that was made without `expectedMtimeMs`.
   */
  backup?: boolean;
  /** Leaves the file alone, and stores the content as its backup. No later one replaces a lasting backup. */
  onlyBackup?: 'usual' | 'lasting';
}

export type EditorFileWriteResult =
  | { ok: true; mtimeMs: number; backupPath?: string }
  /** `isGone` tells which kind of conflict it is. */
  | { ok: false; error: string; conflict?: true; isGone?: boolean };
