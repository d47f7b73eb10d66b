import { memo, useState } from 'react';
import { MarkdownSections } from './markdown-block.tsx';
import { DefinitionsContext } from './markdown-inline.tsx';
import { MarkdownReader } from './markdown-reader.ts';
import styles from './memo-markdown.module.css';

/** A text of the agent. While it grows, only its end is read, drawn and laid out again. */
export const MemoMarkdown = memo(function MemoMarkdown({ text }: { text: string }) {
  const [reader] = useState(() => new MarkdownReader());
  const { nodes, definitions } = reader.read(text);
  return (
    <DefinitionsContext value={definitions}>
      <div className={styles.markdown}>
        <MarkdownSections tag="div" nodes={nodes} />
      </div>
    </DefinitionsContext>
  );
});
