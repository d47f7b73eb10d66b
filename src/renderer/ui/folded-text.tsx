import { type MouseEvent, useState } from 'react';
import { flushSync } from 'react-dom';
import { cutText } from '#shared/lib/cut-text';
import styles from './folded-text.module.css';

/** A whole pasted file would bury the content after it and freeze the window during layout. */
const FOLDED_LINES = 16;
const LINE_LENGTH = 50;

/** Shows the first lines of a long text with a button to expand it. */
export function FoldedText({ text, lines = FOLDED_LINES }: { text: string; lines?: number }) {
  const [isWhole, setWhole] = useState(false);
  const beginning = cutText(text, lines * LINE_LENGTH)
    .split('\n', lines)
    .join('\n');
  const isShort = beginning.length === text.length;
  if (isShort) return text;

  function toggle({ currentTarget }: MouseEvent): void {
    flushSync(() => setWhole(!isWhole));
    // The folded text may now be far above.
    if (isWhole) currentTarget.scrollIntoView({ block: 'nearest' });
  }

  return (
    <>
      {isWhole ? text : `${beginning}…`}
      <button type="button" className={styles.toggle} aria-expanded={isWhole} onClick={toggle}>
        {isWhole ? '收起' : `展开全文（共 ${text.length.toLocaleString('zh-CN')} 字）`}
      </button>
    </>
  );
}
