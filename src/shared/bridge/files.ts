import type { ConversationArtifactListing } from '../files/artifacts.ts';
import type {
  CloudUploadResult,
  EditorFileReadResult,
  EditorFileWriteRequest,
  EditorFileWriteResult,
  FilePreviewResult,
} from '../files/files.ts';
import type { Result } from './app.ts';
import { operation } from './define.ts';

/** Names a folder by the workspace, or else by the conversation that works in it. */
export interface FolderOwner {
  workspaceId?: string;
  conversationId?: string;
}

export interface NamedPath {
  name: string;
  path: string;
}

/** A file that a run in the cloud has left on this computer. */
export interface CloudArtifact extends NamedPath {
  /** Where the file came from; its path when nothing else is known. */
  url: string;
  size: number;
  modifiedAt: string;
  conversationId?: string;
}

export const files = {
  /** The folder the user picked, or nothing when the dialog was closed. */
  selectDirectory: operation<(startPath?: string) => Promise<string | null>>(),
  select: operation<() => Promise<NamedPath[]>>(),
  openPath: operation<(path: string) => Promise<void>>(),
  stat: operation<(path: string) => Promise<{ ok: boolean }>>(),
  /** Where a dropped, pasted or picked file lies on this computer; empty when it lies nowhere. */
  pathForDrop: operation<(file: File) => Promise<string>>(),
  /** Lets files that the user chose be uploaded from wherever they are. */
  admitPaths: operation<(paths: string[]) => Promise<void>>(),
  readClipboardFiles: operation<() => Promise<string[]>>(),
  saveClipboardImage: operation<() => Promise<NamedPath | null>>(),
  deletePastedImage: operation<(path: string) => Promise<void>>(),
  readPreview: operation<(workspaceId: string, path: string, conversationId?: string) => Promise<FilePreviewResult>>(),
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
  /** Every file that the conversations produced and that is still there. */
  listConversationArtifacts: operation<() => Promise<ConversationArtifactListing>>(),
  listCloudArtifacts: operation<() => Promise<Result<{ entries: CloudArtifact[] }>>>(),
  share: operation<(title: string, paths: string[]) => Promise<Result>>(),
};
