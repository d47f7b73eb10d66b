import { history, historyKeymap, insertNewline, standardKeymap } from '@codemirror/commands';
import { EditorView, keymap, placeholder as placeholderExtension } from '@codemirror/view';
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import styles from './editing-surface.module.css';

export function focusComposer(): void {
  const surface = document.querySelector<HTMLElement>(`.${styles.surface}`);
  if (surface) EditorView.findFromDOM(surface)?.focus();
}

interface EditingSurfaceProps {
  text: string;
  label: string;
  placeholder: string;
  onChange(text: string): void;
  onSubmit(): void;
}

/**
 * Plain-text input that grows up to a maximum height. Uses an editor that renders only the visible lines, because a
 * textarea takes seconds per keystroke after a megabyte is pasted.
 */
export function EditingSurface({ text, label, placeholder, onChange, onSubmit }: EditingSurfaceProps) {
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<EditorView>(null);
  const notifyChange = useEffectEvent(onChange);
  const submit = useEffectEvent(onSubmit);

  const pressEnter = useEffectEvent((event: KeyboardEvent, view: EditorView): boolean => {
    // Enter also confirms an IME composition.
    if (event.isComposing) return false;
    if (event.shiftKey || event.ctrlKey || event.metaKey) return insertNewline(view);
    submit();
    return true;
  });

  const createEditor = useEffectEvent(
    (parent: HTMLElement) =>
      new EditorView({
        parent,
        doc: text,
        extensions: [
          EditorView.domEventHandlers({ keydown: (event, view) => event.key === 'Enter' && pressEnter(event, view) }),
          EditorView.updateListener.of(({ docChanged, state }) => {
            if (docChanged) notifyChange(state.doc.toString());
          }),
          history(),
          keymap.of([...historyKeymap, ...standardKeymap]),
          EditorView.lineWrapping,
          placeholderExtension(placeholder),
          EditorView.contentAttributes.of({ 'aria-label': label, 'data-testid': 'composer-input' }),
        ],
      }),
  );

  // A layout effect, so that the editor is usable in the first frame.
  useLayoutEffect(() => {
    const view = createEditor(host.current!);
    editor.current = view;
    view.dispatch({ selection: { anchor: view.state.doc.length } });
    // Don't take the focus from an open dialog, or Enter would send the message behind it.
    if (!document.querySelector('[role="dialog"]')) view.focus();
    return () => view.destroy();
  }, []);

  useEffect(() => {
    const view = editor.current!;
    const { doc } = view.state;
    if (doc.toString() === text) return;
    const insert = view.state.toText(text);
    view.dispatch({
      changes: { from: 0, to: doc.length, insert },
      selection: { anchor: insert.length },
      scrollIntoView: true,
    });
  }, [text]);

  return <div ref={host} className={styles.surface} />;
}
