/*
 * Draws the text of an element, either as a still view or as a ProseMirror editor. Both read the
 * stored HTML through the same schema and share their styles, so the text looks alike when typing
 * starts. While the editor is open it owns the document: each change goes out as plain text, and
 * the element that comes back does not reset it. The caret is kept on the slide editor, so that a
 * newly built view can go on from there.
 */
import { baseKeymap } from 'prosemirror-commands';
import { history, redo, undo } from 'prosemirror-history';
import { keymap } from 'prosemirror-keymap';
import { type Command, EditorState, Selection, TextSelection } from 'prosemirror-state';
import { EditorView } from 'prosemirror-view';
import { useEffectEvent, useLayoutEffect, useRef } from 'react';
import type { EditorElement } from '#shared/slides/model';
import { textLayoutOf } from '#shared/slides/text';
import type { SlideEditor } from '../model/slide-editor.ts';
import { textAreaStyle } from './layout.ts';
import { plainTextOf, readRichText, richTextToDom, withDrawnBullets } from './rich-text.ts';
import styles from './text.module.css';

interface TextAreaProps {
  element: EditorElement;
  /** The element as it was loaded. */
  original?: EditorElement;
}

/**
 * Compares the colour and font with those at loading. The extra classes are set only once a
 * default has changed; without an original, the element is compared with itself and gets none.
 */
function classesOf({ element, original }: TextAreaProps): string {
  const [now, then] = [textLayoutOf(element), textLayoutOf(original ?? element)];
  const oneColor = now?.defaultColor !== then?.defaultColor && styles.oneColor;
  const oneFont = now?.defaultFontName !== then?.defaultFontName && styles.oneFont;
  return [styles.area, oneColor, oneFont].filter(Boolean).join(' ');
}

export function TextView(props: TextAreaProps) {
  const ref = useRef<HTMLDivElement>(null);
  const content = textLayoutOf(props.element)?.content;
  // Runs before the browser paints, so the text is never seen missing, and only when the content
  // has changed.
  useLayoutEffect(() => ref.current!.replaceChildren(richTextToDom(content)), [content]);
  return (
    <div className={classesOf(props)} style={textAreaStyle(props.element)}>
      <div ref={ref} />
    </div>
  );
}

/** Unlike the library's command, this gives the new paragraph the format of the old one. */
const splitParagraph: Command = (state, dispatch) => {
  // Marks are taken from the old selection, before the deletion, and stored for the next typing;
  // otherwise an empty new paragraph would lose them. Without a dispatch the command only reports
  // that it applies.
  const { $from, $to } = state.selection;
  const transaction = state.tr.setSelection(TextSelection.between($from, $to)).deleteSelection();
  dispatch?.(transaction.split(transaction.selection.from).ensureMarks($from.marks()));
  return true;
};

/** Keeps the first paragraph, and with it the format of whatever is typed next. */
const selectText: Command = ({ doc, tr }, dispatch) => {
  dispatch?.(tr.setSelection(TextSelection.between(Selection.atStart(doc).$from, Selection.atEnd(doc).$to)));
  return true;
};

/** Otherwise the focus would move on, and with it what is typed next. */
const insertTab: Command = (state, dispatch) => {
  dispatch?.(state.tr.insertText('\t'));
  return true;
};

/**
 * Later entries replace those of the base keymap, so the order matters for Enter and Mod-a.
 */
const KEYS = {
  ...baseKeymap,
  Tab: insertTab,
  Enter: splitParagraph,
  'Shift-Enter': splitParagraph,
  'Mod-a': selectText,
  'Mod-z': undo,
  'Mod-y': redo,
  'Mod-Shift-z': redo,
};

interface TextEditorProps extends TextAreaProps {
  /** Where the user has clicked. Otherwise they go on where they were, or at the end. */
  startsAt?: { x: number; y: number };
  editor: Pick<SlideEditor, 'caret' | 'setCaret' | 'drawings'>;
  onChange(text: string): void;
}

/** Starts from the element's content, and reports only the words, since a save can't write formats within a text. */
export function TextEditor({ startsAt, editor, onChange, ...props }: TextEditorProps) {
  const ref = useRef<HTMLDivElement>(null);
  // Effect events see the latest props without being dependencies. Otherwise each typed letter
  // would change the element and rebuild the view, losing the undo history.
  const report = useEffectEvent(onChange);
  const readContent = useEffectEvent(() => {
    const { element } = props;
    const { drawings } = editor;
    const drawing = drawings.origins.get(element.id)?.draw(element, { hidesText: false });
    const content = readRichText(textLayoutOf(element)?.content);
    drawing?.dispose();
    return withDrawnBullets(content, drawing?.element, drawings.scale);
  });
  const startOf = useEffectEvent((view: EditorView) => {
    // A click outside the text gives no position, and then the selection stays as it was.
    const place = startsAt && view.posAtCoords({ left: startsAt.x, top: startsAt.y });
    return place ? Selection.near(view.state.doc.resolve(place.pos)) : view.state.selection;
  });
  useLayoutEffect(() => {
    const doc = readContent();
    const { caret = doc.content.size } = editor;
    // A remembered caret may lie beyond the end of a shorter document: 20 in a document of size 12
    // becomes 12. The search then goes backwards first to find a place that can hold a caret.
    const selection = Selection.near(doc.resolve(Math.min(caret, doc.content.size)), -1);
    const view: EditorView = new EditorView(ref.current, {
      state: EditorState.create({ doc, selection, plugins: [history(), keymap(KEYS)] }),
      attributes: { role: 'textbox', 'aria-label': '编辑文字', 'aria-multiline': 'true', spellcheck: 'false' },
      dispatchTransaction(transaction) {
        // The state must be updated first, since the caret and the words are read from it. Moving
        // the caret alone reports no text.
        view.updateState(view.state.apply(transaction));
        editor.setCaret(view.state.selection.head);
        if (transaction.docChanged) report(plainTextOf(view.state.doc));
      },
      // Takes only plain text, so no foreign format gets in. Pasting "a", a line break and "b"
      // inserts "a", splits the paragraph and inserts "b". The state is read anew at each step
      // because every dispatch replaces it.
      handlePaste(_, { clipboardData }) {
        for (const [index, line] of (clipboardData?.getData('text/plain') ?? '').split(/\r\n?|\n/).entries()) {
          if (index > 0) splitParagraph(view.state, view.dispatch);
          view.dispatch(view.state.tr.insertText(line));
        }
        return true;
      },
    });
    // A click can be turned into a position only once the view is laid out, so this follows its
    // creation.
    view.dispatch(view.state.tr.setSelection(startOf(view)));
    view.focus();
    return () => {
      editor.setCaret();
      view.destroy();
    };
  }, [editor]);
  return <div ref={ref} className={`${classesOf(props)} ${styles.editing}`} style={textAreaStyle(props.element)} />;
}
