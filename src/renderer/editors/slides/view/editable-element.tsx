/*
 * Draws one element on the stage and, while the user types in it, puts the matching text field
 * inside. A text box or shape gets the rich text editor, and a table gets a plain field laid over
 * the chosen cell. After layout, the measured height of a growing text goes back to the editor,
 * and the chosen cells are marked in the drawn table.
 */
import { memo, type RefObject, useLayoutEffect, useRef } from 'react';
import type { EditorElement } from '#shared/slides/model';
import { elementText } from '#shared/slides/text';
import { ElementContent, boxStyle } from '../drawing/slide-view.tsx';
import { type CellRange, cellAt, holdsText, isBackdrop, isInRange } from '../model/elements.ts';
import { growsWithText } from '../text/layout.ts';
import { TextEditor } from '../text/text-area.tsx';
import { useEditor, useEditorState } from './context.ts';
import { ELEMENT_ID_PREFIX, readPptHit } from './hit.ts';
import styles from './stage.module.css';

export const EditableElement = memo(function EditableElement({ element }: { element: EditorElement }) {
  const editor = useEditor();
  const { id } = element;
  const ref = useRef<HTMLDivElement>(null);
  const isSelected = useEditorState(({ selectedIds }) => selectedIds.includes(id));
  // An element that isn't selected gets the same value whatever happens elsewhere, so typing or
  // resizing doesn't render the whole slide again. The two selectors below work alike.
  const isTyping = useEditorState((state) => isSelected && state.isTyping);
  const isResizing = useEditorState((state) => isSelected && state.isResizing);
  const cells = useEditorState((state) => (isSelected ? state.cells : undefined));

  useLayoutEffect(() => {
    const height = growsWithText(element) && !isResizing ? ref.current!.offsetHeight : 0;
    // Storing the height changes the element and runs this effect again, so differences below one
    // pixel are ignored to let it settle: 80 measured against 79.6 stored writes nothing. While
    // the user resizes, nothing is measured.
    if (height > 0 && Math.abs(height - (element.height ?? 0)) >= 1) editor.setLaidOutHeight(id, height);
  }, [editor, element, id, isResizing]);

  useLayoutEffect(() => {
    // A table is drawn anew a render after it has changed.
    const frame = requestAnimationFrame(() => {
      for (const node of ref.current!.querySelectorAll('td.cell')) {
        // Boolean matters here: with undefined as its second argument, toggleAttribute would flip
        // the mark instead of removing it.
        node.toggleAttribute('data-selected', Boolean(cells && isInRange(cells, readPptHit(node)!.cell!)));
      }
    });
    // A newer selection or a removed element cancels the waiting frame, which would otherwise work
    // with old cells or a missing node.
    return () => cancelAnimationFrame(frame);
  }, [element.data, cells]);

  const origin = editor.drawings.origins.get(id);
  // A text box with a fill is visible without words and so doesn't count as blank. The same test
  // on the loaded element tells below whether the box was already blank then.
  const isBlank = (text: EditorElement) => text.type === 'text' && !text.fill && !elementText(text);
  const textEditor = isTyping && holdsText(element) && (
    <TextEditor
      editor={editor}
      element={element}
      original={origin?.element}
      startsAt={editor.state.typingPoint}
      onChange={(text) => editor.setText(editor.state.slideIndex, element, text)}
    />
  );
  return (
    <div
      ref={ref}
      id={ELEMENT_ID_PREFIX + id}
      className={styles.element}
      style={boxStyle(element)}
      data-type={element.type}
      data-selected={isSelected || undefined}
      data-backdrop={isBackdrop(element, editor.getSlideEditorViewportRatio()) || undefined}
      data-empty={isBlank(element) ? (origin && isBlank(origin.element) ? 'loaded' : 'added') : undefined}
    >
      <ElementContent element={element} drawings={editor.drawings} isResizing={isResizing} textEditor={textEditor} />
      {isTyping && cells && (
        <CellField key={`${cells.from.row}_${cells.from.col}`} table={element} cell={cells.from} wrapper={ref} />
      )}
    </div>
  );
});

interface CellFieldProps {
  table: EditorElement;
  cell: CellRange['from'];
  wrapper: RefObject<HTMLElement | null>;
}

/** Covers the cell while the user types in it. */
function CellField({ table, cell, wrapper }: CellFieldProps) {
  const editor = useEditor();
  const ref = useRef<HTMLTextAreaElement>(null);
  const { text = '', style } = cellAt(table, cell) ?? {};
  useLayoutEffect(() => {
    const field = ref.current!;
    // Cells count from 1 in the model but from 0 in the drawing, so row 1, column 2 is found as
    // "0_1".
    const node = wrapper.current!.querySelector<HTMLElement>(`[data-cell-index="${cell.row - 1}_${cell.col - 1}"]`);
    // Drawn sizes are in the drawing's pixels and need its scale. If the cell isn't found, each
    // value falls back to 0px.
    const [left, top, width, height] = [node?.offsetLeft, node?.offsetTop, node?.offsetWidth, node?.offsetHeight].map(
      (pixels = 0) => `${pixels * editor.drawings.scale}px`,
    );
    // The height is only a minimum, so the field may become taller than its cell.
    Object.assign(field.style, { left, top, width, minHeight: height });
    field.focus({ preventScroll: true });
    // Goes on at the remembered caret, or at the end of the text. The cleanup clears it, so the
    // next field doesn't start at a position from this cell.
    const { caret = field.value.length } = editor;
    field.setSelectionRange(caret, caret);
    return () => editor.setCaret();
  }, [editor, wrapper, cell]);
  return (
    <textarea
      ref={ref}
      className={styles.cellField}
      style={{ fontSize: style?.fontsize }}
      aria-label="编辑单元格"
      defaultValue={text}
      onSelect={({ currentTarget }) => editor.setCaret(currentTarget.selectionStart)}
      onChange={(event) => editor.setText(editor.state.slideIndex, table, event.target.value, cell)}
    />
  );
}
