import { useState } from 'react';
import styles from './folded-text.module.css';

/** Someone may paste or write a whole file: laying it out would stop the window. */
const FOLDED_LENGTH = 2000;

/** Text of any length, its beginning first. */
export function FoldedText({ text }: { text: string }) {
  const [isWhole, setWhole] = useState(false);
  if (isWhole || text.length <= FOLDED_LENGTH) return text;
  return (
    <>
      {text.slice(0, FOLDED_LENGTH)}…
      <button type="button" className={styles.unfold} onClick={() => setWhole(true)}>
        展开全文（共 {text.length.toLocaleString('zh-CN')} 字）
      </button>
    </>
  );
}
