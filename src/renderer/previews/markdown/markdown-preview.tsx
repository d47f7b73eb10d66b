import { MemoMarkdown } from '../../markdown/memo-markdown.tsx';
import type { LinkSource } from './open-link.ts';
import viewer from '../viewer.module.css';
import styles from './markdown-preview.module.css';

export function MarkdownPreview({ text }: LinkSource & { text: string }) {
  return (
    <div className={viewer.scroller} tabIndex={0}>
      <article className={styles.page}>
        <MemoMarkdown text={text} isGrowing={false} />
      </article>
    </div>
  );
}
