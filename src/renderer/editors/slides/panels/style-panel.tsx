/*
 * Offers the formats that suit the selected elements, and symbols to insert into a text. A lone
 * table or picture gets a panel of its own; otherwise the fields show the values of the first
 * element that fits and write to all selected ones that do. Formats of a text box are rebuilt into
 * its content, while those of a table are stored in the style of each cell. Symbols take one of
 * two paths, depending on whether the user is typing.
 */
import { Bold, Italic, Strikethrough, Underline } from 'lucide-react';
import type { EditorCell, EditorElement } from '#shared/slides/model';
import { elementText, textLayoutOf } from '#shared/slides/text';
import { Button } from '../../../ui/button.tsx';
import { IconButton } from '../../../ui/icon-button.tsx';
import { cellAt, hasMergedCells, holdsText, withCells, withTextLayout } from '../model/elements.ts';
import { DEFAULT_FONT } from '../text/layout.ts';
import { type BoxFormat, boxFormatOf, uniformContent } from '../text/rich-text.ts';
import { useEditor, useEditorState } from '../view/context.ts';
import { AlignButtons, Buttons, ColorField, FillField, FontField, Note, NumberField } from './fields.tsx';
import { PicturePanel } from './picture-panel.tsx';
import styles from './panels.module.css';

/**
 * Each symbol is also the React key of its button, so it must occur once, and exactly one space
 * must separate it from the next.
 */
const SYMBOLS = '• · ★ ☆ ● ○ ■ □ ▲ ◆ ✓ ✗ → ← ↑ ↓ ± × ÷ ≈ ≠ ≤ ≥ ∞ ° ℃ ‰ ¥ € © ® ™ ① ② ③ ④ ⑤ α β π'.split(' ');
/**
 * The third entry is the property name both in a cell's style and, except for strikethrough, in
 * BoxFormat, so one list serves both panels.
 */
const EMPHASES = [
  ['加粗', Bold, 'bold'],
  ['斜体', Italic, 'em'],
  ['下划线', Underline, 'underline'],
  ['删除线', Strikethrough, 'strikethrough'],
] as const;

/** Offers only what a save can write. */
export function StylePanel({ selection }: { selection: EditorElement[] }) {
  const editor = useEditor();
  const [only] = selection.length === 1 ? selection : [];
  if (only?.type === 'table') return <TablePanel table={only} />;
  if (only?.type === 'image') return <PicturePanel picture={only} />;
  // A selection may mix kinds. With a shape and a line selected, both groups of fields appear,
  // each showing the first element of its kind.
  const box = selection.find(holdsText);
  const line = selection.find(({ type }) => type === 'line');
  const text = box && textLayoutOf(box);
  // The selection may also hold elements without text, such as lines, and these must come back
  // unchanged.
  const setFill = (fill: string) => editor.updateSelection((one) => (holdsText(one) ? { ...one, fill } : one));
  return (
    <>
      {box && (
        <>
          <ColorField
            label="文字颜色"
            value={text?.defaultColor ?? '#000'}
            onChange={(defaultColor) => editor.updateSelection((one) => withTextLayout(one, { defaultColor }))}
          />
          <FontField
            value={text?.defaultFontName ?? DEFAULT_FONT}
            onChange={(defaultFontName) => editor.updateSelection((one) => withTextLayout(one, { defaultFontName }))}
          />
          <FillField label="填充" value={box.fill ?? ''} onChange={setFill} onClear={() => setFill('transparent')} />
        </>
      )}
      {only?.type === 'text' && !only.sourceId && !editor.drawings.origins.has(only.id) && <NewTextFields box={only} />}
      {line && (
        <ColorField
          label="线条颜色"
          value={line.color ?? '#000'}
          onChange={(color) => editor.updateSelection((one) => (one.type === 'line' ? { ...one, color } : one))}
        />
      )}
      {!box && !line && <Note>所选元素没有可修改的样式，可以在「位置」中调整。</Note>}
    </>
  );
}

/** Shows a size of canvas units in points, as presentation programs do. */
function FontSizeField({ value, onChange }: { value: number; onChange(size: number): void }) {
  const { pointsPerUnit } = useEditor().drawings;
  // The inverse of the conversion for display. If a unit were 0.75 points, a size of 20 would show
  // as 15, and entering 18 would store 24.
  const setPoints = (points: number) => onChange(points / pointsPerUnit);
  return <NumberField label="字号" min={6} max={400} value={value * pointsPerUnit} onChange={setPoints} />;
}

/** A text box takes these formats only until it is first saved, and a save can't strike its text through. */
function NewTextFields({ box }: { box: EditorElement }) {
  const editor = useEditor();
  // The format is read back from the content itself, so the buttons have no state of their own
  // that could drift from it.
  const format = boxFormatOf(box.content);
  function setFormat(change: Partial<BoxFormat>): void {
    // This ends typing, since an open text field would keep showing the old format.
    editor.select([box.id]);
    // The content is rebuilt from its plain words, with one format for all paragraphs. Pressing
    // italic in a bold box therefore writes both, because the change is laid over the format read
    // above.
    editor.updateSelection((one) => ({ ...one, content: uniformContent(elementText(one), { ...format, ...change }) }));
  }
  return (
    <>
      <FontSizeField
        value={box.fontSize ?? 20}
        onChange={(fontSize) => editor.updateSelection((one) => ({ ...one, fontSize }))}
      />
      <Buttons>
        {EMPHASES.map(
          ([label, icon, key]) =>
            key !== 'strikethrough' && (
              <IconButton
                key={key}
                {...{ label, icon }}
                aria-pressed={format[key]}
                onClick={() => setFormat({ [key]: !format[key] })}
              />
            ),
        )}
        <AlignButtons value={format.align} onChange={(align) => setFormat({ align })} />
      </Buttons>
    </>
  );
}

function TablePanel({ table }: { table: EditorElement }) {
  const editor = useEditor();
  // This hook has to stay above the early return, since React needs the same hooks in the same
  // order at each render.
  const cells = useEditorState((state) => state.cells);
  if (hasMergedCells(table)) {
    return <Note>含合并单元格的表格只能修改文字。</Note>;
  }
  // Rows and columns count from 1. The fields show the first cell of the range, or the table's top
  // left cell when no range is chosen, even though a change may reach many cells.
  const style = cellAt(table, cells?.from ?? { row: 1, col: 1 })?.style ?? {};
  // Merges the change into each cell's own style, so setting a colour leaves differing fonts or
  // sizes alone. Sizes are stored as strings: '18px' is read as 18 and written back with its unit.
  const set = (change: EditorCell['style']) =>
    editor.updateSelection((one) =>
      withCells(one, cells, (cell) => ({ ...cell, style: { ...cell.style, ...change } })),
    );
  return (
    <>
      <ColorField label="文字颜色" value={style.color ?? '#000'} onChange={(color) => set({ color })} />
      <FontField value={style.fontname ?? DEFAULT_FONT} onChange={(fontname) => set({ fontname })} />
      <FontSizeField
        value={Number.parseFloat(style.fontsize ?? '18')}
        onChange={(size) => set({ fontsize: `${size}px` })}
      />
      <FillField
        label="填充"
        value={style.backcolor ?? ''}
        onChange={(backcolor) => set({ backcolor })}
        onClear={() => set({ backcolor: '' })}
      />
      <Buttons>
        {EMPHASES.map(([label, icon, key]) => (
          <IconButton
            key={key}
            {...{ label, icon }}
            aria-pressed={!!style[key]}
            onClick={() => set({ [key]: !style[key] })}
          />
        ))}
        <AlignButtons value={style.align ?? 'left'} onChange={(align) => set({ align })} />
      </Buttons>
      <Note>{cells ? '按住 Shift 点击可选择多个单元格。' : '样式将应用于所有单元格。'}</Note>
    </>
  );
}

/**
 * The side panel offers this tab only for a single text box, so the first element is the one to
 * write to.
 */
export function SymbolPanel({ selection: [box] }: { selection: EditorElement[] }) {
  const editor = useEditor();
  function insert(symbol: string): void {
    // While the user types, the text keeps the focus and the symbol goes to the caret.
    if (editor.state.isTyping && document.activeElement?.matches('[contenteditable="true"]')) {
      // The browser inserts the symbol as if it had been typed, so the open text editor takes it
      // up as its own change, with undo and the caret intact. Without an open editor, the symbol
      // is appended to the stored text instead. The buttons cancel mousedown because a click would
      // otherwise take the focus away before this check.
      document.execCommand('insertText', false, symbol);
    } else editor.updateSlideEditorElementTextAt(editor.state.slideIndex, box!.id, elementText(box!) + symbol);
  }
  return (
    <div className={styles.symbols}>
      {SYMBOLS.map((symbol) => (
        <Button key={symbol} small onMouseDown={(event) => event.preventDefault()} onClick={() => insert(symbol)}>
          {symbol}
        </Button>
      ))}
    </div>
  );
}
