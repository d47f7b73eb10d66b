import { memo, useState } from 'react';
import { MarkdownSections } from './markdown-block.tsx';
import { DefinitionsContext } from './markdown-inline.tsx';
import { MarkdownReader } from './markdown-reader.ts';
import styles from './memo-markdown.module.css';

interface MemoMarkdownProps {
  text: string;
  /** Whether the text is still streaming. */
  isGrowing: boolean;
}

/** Renders the agent's Markdown. While it streams, only the tail is reparsed and re-rendered. */
export const MemoMarkdown = memo(function MemoMarkdown({ text, isGrowing }: MemoMarkdownProps) {
  const [reader] = useState(() => new MarkdownReader());
  const { nodes, definitions } = reader.read(text, isGrowing);
  return (
    <DefinitionsContext value={definitions}>
      <div className={styles.markdown} data-prose>
        <MarkdownSections tag="div" nodes={nodes} />
      </div>
    </DefinitionsContext>
  );
});
