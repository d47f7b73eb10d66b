export { SaveRefusal } from './editor-document.ts';
export { EditorFrame } from './editor-frame.tsx';
export { useComposing } from './use-composing.ts';
export { type EditorTab, useEditorDocument } from './use-editor-document.ts';
