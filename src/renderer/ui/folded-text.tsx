import { useState } from 'react';
import styles from './folded-text.module.css';

/** Someone may paste or write a whole file: it would bury what comes after it, and stop the window while laid out. */
const FOLDED_LENGTH = 800;
const FOLDED_LINES = 16;

/** Text of any length, its beginning first. */
export function FoldedText({ text }: { text: string }) {
  const [isWhole, setWhole] = useState(false);
  const beginning = text.slice(0, FOLDED_LENGTH).split('\n', FOLDED_LINES).join('\n');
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
