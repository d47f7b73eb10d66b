export { toBase64 } from './base64.ts';
export { createDiagrams } from './create-diagrams.ts';
export { createPreviews } from './create-previews.ts';
export { readWorkspaceEditorFile, writeWorkspaceEditorFile } from './editor-file.ts';
export { type FileScope, isReallyInside, refuseOutside } from './file-scope.ts';
export { OfficeReader } from './office/office-reader.ts';
export { readWorkspacePreview } from './read-preview.ts';
export { applySlideEdits } from './slide-edits/apply-slide-edits.ts';
