import { memo, useState } from 'react';
import { MarkdownSections } from './markdown-block.tsx';
import { DefinitionsContext } from './markdown-inline.tsx';
import { MarkdownReader } from './markdown-reader.ts';
import styles from './memo-markdown.module.css';

interface MemoMarkdownProps {
  text: string;
  /** More of it may come at any moment. */
  isGrowing: boolean;
}

/** A text of the agent. While it grows, only its end is read, drawn and laid out again. */
export const MemoMarkdown = memo(function MemoMarkdown({ text, isGrowing }: MemoMarkdownProps) {
  const [reader] = useState(() => new MarkdownReader());
  const { nodes, definitions } = reader.read(text, isGrowing);
  return (
    <DefinitionsContext value={definitions}>
      <div className={styles.markdown}>
        <MarkdownSections tag="div" nodes={nodes} />
      </div>
    </DefinitionsContext>
  );
});
