import { IEditorService, IShortcutService } from '@univerjs/preset-sheets-core';
import type { GridParts } from './create-grid.ts';

const KEYS = 'sheet.formula-embedding-editor.search_function.';
const FUNCTION_NAME = /[\p{L}_][\p{L}\d_.]*$/u;

/**
 * The list of function names takes Enter, Tab and the arrows until it has closed, which takes the grid a moment. In a
 * formula that has been typed on meanwhile, Enter would be lost.
 */
export function limitSuggestionKeys({ services }: Pick<GridParts, 'services'>): void {
  const shortcuts = services.get(IShortcutService);
  const editors = services.get(IEditorService);
  const isAtFunctionName = () => {
    const editor = editors.getFocusEditor();
    const caret = editor?.getSelectionRanges()[0]?.startOffset;
    const text = editor?.getDocumentData().body?.dataStream ?? '';
    return FUNCTION_NAME.test(text.slice(0, caret));
  };
  const register = shortcuts.registerShortcut.bind(shortcuts);
  shortcuts.registerShortcut = (shortcut) =>
    register(shortcut.id.startsWith(KEYS) ? { ...shortcut, preconditions: isAtFunctionName } : shortcut);
}
