/*
 * Draws a one-row text field with a send button and reports edits, sending and excess length to
 * its parent. The parent owns the text and decides what a submit does. The browser silently cuts
 * input at maxLength, so the key and paste handlers work out beforehand whether the input fits.
 */
import { ArrowUp } from 'lucide-react';
import type { ClipboardEvent, KeyboardEvent } from 'react';
import { Spinner } from '../../ui/spinner.tsx';
import styles from './memory.module.css';

interface MemoryEditBarProps {
  value: string;
  placeholder: string;
  sendTitle: string;
  sending: boolean;
  maxLength: number;
  onChange(value: string): void;
  onSubmit(): void;
  onLimitExceeded(): void;
}

/** The input for an instruction that changes the memory. */
export function MemoryEditBar(props: MemoryEditBarProps) {
  const { value, placeholder, sendTitle, sending, maxLength, onChange, onSubmit, onLimitExceeded } = props;
  // Guards both the button and Enter, so blank text can't be sent, nor a second instruction while
  // one is running.
  const canSend = !sending && value.trim() !== '';
  /** Typing and pasting replace the selection. */
  const keptLength = ({ selectionStart, selectionEnd }: HTMLTextAreaElement) =>
    value.length - (selectionEnd - selectionStart);

  function handleKey(event: KeyboardEvent<HTMLTextAreaElement>) {
    // Printable keys have a one-character name, unlike "Enter" or "Backspace"; with a modifier
    // they are shortcuts.
    const isTyping = event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey;
    if (isTyping && keptLength(event.currentTarget) >= maxLength) onLimitExceeded();
    // During IME composition, Enter only confirms the text.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    if (canSend) onSubmit();
  }

  function handlePaste(event: ClipboardEvent<HTMLTextAreaElement>) {
    const { length } = event.clipboardData.getData('text/plain');
    // With a limit of 500, 500 characters and 3 of them selected, 497 are kept: pasting 3 fits,
    // pasting 4 gives 501 and the notice.
    if (length > 0 && keptLength(event.currentTarget) + length > maxLength) onLimitExceeded();
  }

  return (
    <div className={styles.editBar}>
      <textarea
        autoFocus
        rows={1}
        spellCheck={false}
        value={value}
        placeholder={placeholder}
        aria-label={placeholder}
        maxLength={maxLength}
        disabled={sending}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={handleKey}
        onPaste={handlePaste}
      />
      <button type="button" title={sendTitle} aria-label={sendTitle} disabled={!canSend} onClick={onSubmit}>
        {sending ? <Spinner /> : <ArrowUp />}
      </button>
    </div>
  );
}
