import { Check, Copy } from 'lucide-react';
import { type MouseEvent, useEffect, useState } from 'react';
import { copyTextToClipboard } from './clipboard.ts';
import styles from './copy-button.module.css';

interface CopyButtonProps {
  text: string;
  /** Returns what is copied instead of the text. */
  toContent?(text: string): { text: string; html: string };
  /** Called before the text is copied. */
  onCopy?(): void;
  label?: string;
  iconOnly?: boolean;
}

export function CopyButton({ text, toContent, onCopy, label = '复制', iconOnly = false }: CopyButtonProps) {
  const [copies, setCopies] = useState(0);
  const shown = copies > 0 ? '已复制' : label;

  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), iconOnly ? 2000 : 1500);
    return () => clearTimeout(timer);
  }, [copies, iconOnly]);

  async function copy(event: MouseEvent): Promise<void> {
    event.stopPropagation();
    onCopy?.();
    try {
      const content = toContent?.(text);
      await copyTextToClipboard(content?.text ?? text, content?.html);
      setCopies((count) => count + 1);
    } catch {
      // The failure is visible because the button doesn't change to "copied".
    }
  }

  return (
    <button
      type="button"
      className={styles.button}
      title={shown}
      aria-label={shown}
      data-testid="chat-copy"
      onClick={(event) => void copy(event)}
    >
      {copies > 0 ? <Check /> : <Copy />}
      {!iconOnly && shown}
    </button>
  );
}
