export { readWorkspaceEditorFile, writeWorkspaceEditorFile } from './editor-file.ts';
export type { FileScope } from './file-scope.ts';
export { readWorkspacePreview } from './read-preview.ts';
