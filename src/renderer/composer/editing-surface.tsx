import { insertNewline } from '@codemirror/commands';
import { Compartment } from '@codemirror/state';
import { EditorView, placeholder as placeholderExtension, type ViewUpdate } from '@codemirror/view';
import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { zarn } from '../bridge/zarn.ts';
import { useAppStore } from '../store/index.ts';
import { isMeantElsewhere, noteChosen } from '../ui/resting-focus.ts';
import { ComposerEditor } from './editor/composer-editor.ts';
import { isKept } from './editor/copied-content.ts';
import styles from './editing-surface.module.css';

let openEditor: ComposerEditor | undefined;

export function focusComposer(): void {
  openEditor?.view.focus();
}

/** Adds a prompt that the user has chosen elsewhere. If it is the whole message, an Enter after the click sends it. */
export function offerPrompt(draftKey: string, prompt: string, skills?: string[]): void {
  const { addComposerPrompt } = useAppStore.getState();
  addComposerPrompt(draftKey, prompt, skills);
  if (useAppStore.getState().composerDrafts[draftKey]?.text === prompt) noteChosen();
  focusComposer();
}

/** Adds a text that was being typed in a field that has gone, so that the user's next keys complete it. */
export function continueInComposer(text: string): void {
  const view = openEditor?.view;
  if (!view) return;
  const { length } = view.state.doc;
  const insert = length > 0 ? `\n${text}` : text;
  view.dispatch({ changes: { from: length, insert }, selection: { anchor: length + insert.length } });
  view.focus();
}

/** Holds the editor while the surface is mounted. */
export type EditorRef = RefObject<ComposerEditor | null>;

interface EditingSurfaceProps {
  editorRef: EditorRef;
  /** Must not change while the surface is mounted. */
  draftKey: string;
  label: string;
  placeholder: string;
  /** The open menu's list and the row that Enter chooses, which a screen reader reads out. */
  listId: string;
  highlightedId: string | undefined;
  /** Sees every key first. Returns true if it handled the key. */
  onKeyDown(event: KeyboardEvent): boolean;
  onUpdate(update: ViewUpdate): void;
  onPaste(data: DataTransfer): void;
  onSubmit(): void;
}

const placeholderSlot = new Compartment();
const menuSlot = new Compartment();

/** The text and chips of a draft. Grows up to a maximum height. */
export function EditingSurface(props: EditingSurfaceProps) {
  const { editorRef, draftKey, label, placeholder, listId, highlightedId } = props;
  const host = useRef<HTMLDivElement>(null);
  const notifyUpdate = useEffectEvent(props.onUpdate);

  const pressKey = useEffectEvent((event: KeyboardEvent, view: EditorView): boolean => {
    if (props.onKeyDown(event)) return true;
    // Enter also confirms an IME composition.
    if (event.key !== 'Enter' || event.isComposing) return false;
    if (event.shiftKey || event.ctrlKey || event.metaKey) return insertNewline(view);
    // A key that is held down may have pressed a button that passed on the focus.
    if (!event.repeat && !isMeantElsewhere(event)) props.onSubmit();
    return true;
  });

  const paste = useEffectEvent(({ clipboardData }: ClipboardEvent): boolean => {
    if (clipboardData) props.onPaste(clipboardData);
    return true;
  });

  const createEditor = useEffectEvent(
    (parent: HTMLElement) =>
      new ComposerEditor({
        parent,
        store: useAppStore,
        draftKey,
        // The core deletes only the screenshots that it saved itself.
        discardFile: (path) => isKept(path) || void zarn.files.deletePastedImage(path).catch(() => undefined),
        extensions: [
          EditorView.domEventHandlers({
            keydown: (event, view) => pressKey(event, view),
            paste: (event) => paste(event),
            // When a menu or a dialog returns the focus, the browser puts the caret at the start.
            focus: (_event, view) => void view.focus(),
            // The composer attaches dropped files. The editor would insert their contents.
            drop: ({ dataTransfer }) => dataTransfer?.types.includes('Files'),
          }),
          EditorView.updateListener.of((update) => notifyUpdate(update)),
          placeholderSlot.of(placeholderExtension(placeholder)),
          menuSlot.of([]),
          EditorView.contentAttributes.of({ 'aria-label': label, 'data-testid': 'composer-input' }),
        ],
      }),
  );

  // A layout effect, so that the editor is usable in the first frame.
  useLayoutEffect(() => {
    const editor = createEditor(host.current!);
    editorRef.current = editor;
    openEditor = editor;
    // Don't take the focus from an open dialog, or Enter would send the message behind it.
    if (!document.querySelector('[role="dialog"]')) editor.view.focus();
    return () => {
      editorRef.current = null;
      if (openEditor === editor) openEditor = undefined;
      editor.destroy();
    };
  }, [editorRef]);

  useLayoutEffect(() => {
    editorRef.current?.view.dispatch({ effects: placeholderSlot.reconfigure(placeholderExtension(placeholder)) });
  }, [editorRef, placeholder]);

  useLayoutEffect(() => {
    const attributes = { 'aria-controls': listId, 'aria-activedescendant': highlightedId ?? '' };
    const menu = highlightedId ? EditorView.contentAttributes.of(attributes) : [];
    editorRef.current?.view.dispatch({ effects: menuSlot.reconfigure(menu) });
  }, [editorRef, listId, highlightedId]);

  return <div ref={host} className={styles.surface} />;
}
