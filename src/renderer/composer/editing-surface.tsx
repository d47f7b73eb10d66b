import { history, historyKeymap, insertNewline, standardKeymap } from '@codemirror/commands';
import { EditorView, keymap, placeholder as shownWhenEmpty } from '@codemirror/view';
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import styles from './editing-surface.module.css';

/** Puts the keyboard where the user writes. */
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
 * Plain text that grows with its lines up to a limit. The editor draws only what is seen: in the browser's own text
 * field, each key in a pasted megabyte takes seconds.
 */
export function EditingSurface({ text, label, placeholder, onChange, onSubmit }: EditingSurfaceProps) {
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<EditorView>(null);
  const tellChange = useEffectEvent(onChange);
  const submit = useEffectEvent(onSubmit);

  const pressEnter = useEffectEvent((event: KeyboardEvent, view: EditorView): boolean => {
    // It also confirms what an input method proposes.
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
            if (docChanged) tellChange(state.doc.toString());
          }),
          history(),
          keymap.of([...historyKeymap, ...standardKeymap]),
          EditorView.lineWrapping,
          shownWhenEmpty(placeholder),
          EditorView.contentAttributes.of({ 'aria-label': label, 'data-testid': 'composer-input' }),
        ],
      }),
  );

  // The first frame shows it already, and the user can write.
  useLayoutEffect(() => {
    const view = createEditor(host.current!);
    editor.current = view;
    view.dispatch({ selection: { anchor: view.state.doc.length } });
    // A dialog keeps the keyboard: Enter would send from behind it.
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
