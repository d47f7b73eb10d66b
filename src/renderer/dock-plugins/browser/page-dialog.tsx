import { useLayoutEffect, useRef, useState } from 'react';
import { Button } from '../../ui/button.tsx';
import { focusWhole } from '../../ui/modal-shell.tsx';
import { TextField } from '../../ui/text-field.tsx';
import type { PageQuestion } from './page-state.ts';
import styles from './browser-pane.module.css';

interface PageDialogProps {
  dialog: PageQuestion;
  /** `text` is the answer to a prompt. */
  onAnswer(isAccepted: boolean, text?: string): void;
}

function describe(dialog: PageQuestion): string {
  if (dialog.kind === 'beforeunload') return '离开这个页面？你在页面中所做的修改可能不会保存。';
  if (dialog.kind === 'resend') return '刷新会再次提交刚才的表单，可能重复下单或重复登记。仍要刷新吗？';
  return dialog.message;
}

/** Covers only the page, so that endless dialogs can't lock the user out of the application. */
export function PageDialog({ dialog, onAnswer }: PageDialogProps) {
  const { kind } = dialog;
  const scrim = useRef<HTMLDivElement>(null);
  const [text, setText] = useState(kind === 'prompt' ? dialog.defaultText : '');

  useLayoutEffect(() => {
    const element = scrim.current!;
    const focused = document.activeElement;
    const isInPane = focused?.closest('[data-plugin]')?.contains(element);
    // A page in the background must not take the focus from what the user is typing elsewhere.
    if (!isInPane || !(focused instanceof HTMLElement) || focused.matches('input')) return;
    // An Enter that is still held, such as in the address field, must not give up the user's text.
    const isDestructive = kind === 'beforeunload' || kind === 'resend';
    element.querySelector<HTMLElement>(isDestructive ? 'button' : 'input, button:last-of-type')?.focus();
    // The next key may belong to a double press of the page's button, or to a text that the user is writing there.
    if (kind === 'confirm') focusWhole(element.querySelector('[role="alertdialog"]'));
    return () => {
      if (element.contains(document.activeElement)) focused.focus({ preventScroll: true });
    };
  }, [dialog, kind]);

  return (
    <div
      ref={scrim}
      className={styles.scrim}
      onKeyDown={({ key }) => key === 'Escape' && onAnswer(kind === 'alert')}
      // A click beside the dialog must not take the focus from it.
      onMouseDown={(event) => event.target === event.currentTarget && event.preventDefault()}
    >
      <div className={styles.dialog} role="alertdialog" tabIndex={-1} aria-label="网页的提示">
        <strong>网页的提示</strong>
        <p>{describe(dialog)}</p>
        {kind === 'prompt' && (
          <TextField
            aria-label="回答"
            value={text}
            onChange={({ target }) => setText(target.value)}
            onFocus={({ target }) => target.select()}
            onKeyDown={({ key, nativeEvent }) => key === 'Enter' && !nativeEvent.isComposing && onAnswer(true, text)}
          />
        )}
        <footer>
          {kind !== 'alert' && <Button onClick={() => onAnswer(false)}>取消</Button>}
          <Button onClick={() => onAnswer(true, text)}>确定</Button>
        </footer>
      </div>
    </div>
  );
}
