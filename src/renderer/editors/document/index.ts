export { SaveRefusal } from './editor-document.ts';
export { EditorFrame } from './editor-frame.tsx';
export { type EditorTab, useEditorDocument } from './use-editor-document.ts';
