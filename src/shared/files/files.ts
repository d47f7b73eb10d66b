import type { Result } from '../bridge/app.ts';
import type { PreviewKind } from './preview-kinds.ts';

export interface PageOptions {
  offset?: number;
  limit?: number;
}

interface FolderEntry {
  name: string;
  kind: 'directory' | 'file';
  /** Bytes; of files only, like the time. */
  size?: number;
  /** ISO 8601 in UTC. */
  modifiedAt?: string;
}

/** One page of a folder; `nextOffset` tells where the next one begins. */
export type FolderPage<Entry> = Result<{ entries: Entry[]; nextOffset?: number; truncated?: true }>;

/** Segments of `relativePath` are joined with "/", whatever the system. */
export type DirectoryListing = FolderPage<FolderEntry & { relativePath: string }>;
export type LocalListing = FolderPage<FolderEntry & { path: string }>;

export interface FoundFile {
  name: string;
  relativePath: string;
  path: string;
  size?: number;
  modifiedAt?: string;
}

export type FileSearchResult = Result<{ entries: FoundFile[]; truncated?: true }>;

export type CloudUploadResult = Result<{ fileId: string; fileUrl: string; name: string; mimeType?: string }>;

/** `content` is the text itself for the kind "text", else the bytes in Base64. */
export type FilePreviewResult = Result<{ kind: PreviewKind; content: string; mime?: string }>;

/** `mtimeMs` names the version of the file that the editor has. */
export type EditorFileReadResult = Result<{ content: string; mtimeMs: number }>;

export interface EditorFileWriteRequest {
  base64: string;
  /** Refuses to write over another version. */
  expectedMtimeMs?: number;
  /** Keeps the present content in a file beside it. */
  backup?: boolean;
}

export type EditorFileWriteResult =
  | { ok: true; mtimeMs: number; backupPath?: string }
  | { ok: false; error: string; conflict?: true };
