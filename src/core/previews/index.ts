export { createDiagrams } from './create-diagrams.ts';
export { createPreviews } from './create-previews.ts';
export { readWorkspaceEditorFile, writeWorkspaceEditorFile } from './editor-file.ts';
export type { FileScope } from './file-scope.ts';
export { OfficeReader } from './office/office-reader.ts';
export { readWorkspacePreview } from './read-preview.ts';
