import type { ConversationArtifactListing } from '../files/artifacts.ts';
import type {
  CloudTaskFile,
  CloudUploadResult,
  EditorFileReadResult,
  EditorFileWriteRequest,
  EditorFileWriteResult,
  FilePreviewResult,
} from '../files/files.ts';
import type { Result } from './app.ts';
import { operation } from './define.ts';

/** Identifies a folder by its workspace or, failing that, by a conversation that uses it. */
export interface FolderOwner {
  workspaceId?: string;
  conversationId?: string;
}

declare const settled: unique symbol;

/**
 * The path of a file that may leave the application: its unsaved changes are saved, or the user has decided to leave them
 * out. Only the window's `settleUnsavedFiles` returns one.
 */
export type SettledPath = string & { readonly [settled]: true };

export interface NamedPath {
  name: string;
  path: string;
}

export const files = {
  /** Returns the selected folder, or null if the dialog was cancelled. */
  selectDirectory: operation<(startPath?: string) => Promise<string | null>>(),
  select: operation<() => Promise<NamedPath[]>>(),
  /** Rejects unless the path is absolute, local and exists. */
  openPath: operation<(path: SettledPath) => Promise<void>>(),
  /** Reveals a file in the system's file manager. */
  showInFolder: operation<(path: SettledPath) => Promise<void>>(),
  /** `ok`, with the time of the last change, only for a regular file that can be reached. */
  stat: operation<(path: string) => Promise<{ ok: boolean; modifiedAt?: number }>>(),
  /** Returns the local path of a dropped, pasted or selected file, or an empty string if it is not on disk. */
  pathForDrop: operation<(file: File) => Promise<string>>(),
  /** Allows files that the user selected to be uploaded from any location. */
  admitPaths: operation<(paths: string[]) => Promise<void>>(),
  saveClipboardImage: operation<() => Promise<NamedPath | null>>(),
  deletePastedImage: operation<(path: string) => Promise<void>>(),
  /** Returns what earlier windows have kept, by name. Rejects if it can't be read now. */
  readUnsentTexts: operation<() => Promise<Record<string, unknown>>>(),
  /** Keeps what the user has written and not sent. `null` forgets an entry. Rejects while it can't be written to disk. */
  keepUnsentTexts: operation<(changes: Record<string, unknown>) => Promise<void>>(),
  /** With `isUpdate`, a Word document is returned as it is, instead of waiting for its PDF. */
  readPreview:
    operation<
      (workspaceId: string, path: string, conversationId?: string, isUpdate?: boolean) => Promise<FilePreviewResult>
    >(),
  /** Whether the path names a file on this computer that exists, but that the window may not read. */
  isOutside: operation<(workspaceId: string, path: string, conversationId?: string) => Promise<boolean>>(),
  readEditorFile:
    operation<(workspaceId: string, path: string, conversationId?: string) => Promise<EditorFileReadResult>>(),
  writeEditorFile:
    operation<
      (
        workspaceId: string,
        path: string,
        request: EditorFileWriteRequest,
        conversationId?: string,
      ) => Promise<EditorFileWriteResult>
    >(),
  uploadCloud: operation<(path: string) => Promise<CloudUploadResult>>(),
  riskCheck:
    operation<
      (file: {
        name: string;
        mimeType?: string;
        url: string;
        localPath?: string;
      }) => Promise<{ ok: true; decision: 'accept' | 'reject' }>
    >(),
  /** Lists the files produced by conversations that still exist, and by cloud sandbox runs. */
  listConversationArtifacts: operation<() => Promise<ConversationArtifactListing>>(),
  /** Returns where a file is now that a task has delivered at this path, or null if that isn't known. */
  findMovedFile: operation<(path: string) => Promise<string | null>>(),
  /** Returns the path of the copy that was downloaded for a file of a cloud conversation. */
  locateCloudFile: operation<(conversationId: string, url: string) => Promise<string | null>>(),
  listCloudTaskFiles: operation<(conversationId: string) => Promise<CloudTaskFile[]>>(),
  /**
   * The task's agent has the version that the file had at that time, or the user has been offered to attach the present
   * one. It no longer counts as changed.
   */
  noteCloudTaskFile: operation<(conversationId: string, path: string, modifiedAt?: number) => Promise<void>>(),
  /** `status` is the HTTP status of a refused download. */
  redownloadCloudFile:
    operation<
      (
        conversationId: string,
        url: string,
        fileName?: string,
      ) => Promise<{ ok: true; path: string } | { ok: false; error: string; status?: number }>
    >(),
  share: operation<(title: string, paths: SettledPath[]) => Promise<Result>>(),
};
