import { useState } from 'react';
import { cutText } from '#shared/lib/cut-text';
import styles from './folded-text.module.css';

/** A whole pasted file would bury the content after it and freeze the window during layout. */
const FOLDED_LENGTH = 800;
const FOLDED_LINES = 16;

/** Shows the start of a long text with a button to expand it. */
export function FoldedText({ text }: { text: string }) {
  const [isWhole, setWhole] = useState(false);
  const beginning = cutText(text, FOLDED_LENGTH).split('\n', FOLDED_LINES).join('\n');
  if (isWhole || beginning.length === text.length) return text;
  return (
    <>
      {beginning}…
      <button type="button" className={styles.unfold} onClick={() => setWhole(true)}>
        展开全文（共 {text.length.toLocaleString('zh-CN')} 字）
      </button>
    </>
  );
}
