import { expect, test } from 'vitest';
import type { EditorElement } from '#shared/slides/model';
import { PNG } from '#shared/slides/testing/deck';
import { copiedElements, copiesFor } from './copies.ts';
import { SlideEditor, type SlideEditorMountOptions } from './slide-editor.ts';

const BOX = { left: 0, top: 0, width: 100, height: 100 };

function openWithSelection(...elements: EditorElement[]): SlideEditor {
  const drawings = { origins: new Map(elements.map(({ id }) => [id, {}])) };
  const options = { slides: [{ id: 's', elements }], viewportRatio: 1, drawings };
  const editor = new SlideEditor(options as unknown as SlideEditorMountOptions);
  editor.select(elements.map(({ id }) => id));
  return editor;
}

test('a picture from another presentation is drawn anew, since its slides may have another scale', () => {
  const picture: EditorElement = { ...BOX, id: 'p', type: 'image', src: PNG };
  const [source, target] = [openWithSelection(picture), openWithSelection(picture)];
  const keepsOrigin = (editor: SlideEditor) =>
    copiesFor(editor, copiedElements(source)).every(({ id }) => editor.drawings.origins.has(id));
  expect([source, target].map(keepsOrigin)).toEqual([true, false]);
});

test('only what a save can add to a slide is pasted', () => {
  const [shape, text] = [{ ...BOX, id: 'a', type: 'shape' } as const, { ...BOX, id: 'b', type: 'text' } as const];
  const editor = openWithSelection(shape, text);
  expect(copiesFor(editor, copiedElements(editor))).toMatchObject([{ type: 'text' }]);
});
