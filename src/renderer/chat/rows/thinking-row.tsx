import { Brain } from 'lucide-react';
import { type ComponentProps, memo, useLayoutEffect, useRef } from 'react';
import { MemoMarkdown } from '../../markdown/memo-markdown.tsx';
import { ProcessRow } from './process-row.tsx';
import { ThinkingLine } from './thinking-line.tsx';
import styles from './thinking-row.module.css';

export const ThinkingRow = memo(function ThinkingRow({ text, active }: { text: string; active: boolean }) {
  return (
    <ProcessRow
      icon={<Brain />}
      label="深度思考"
      title="点击展开完整思考过程"
      note={active && <ThinkingLine text={text} />}
      canOpen={text !== ''}
      isLive={active}
      testId="chat-thinking"
    >
      {() => <ThinkingText text={text} isGrowing={active} />}
    </ProcessRow>
  );
});

/** Within this distance of the bottom, the text auto-scrolls as it grows. */
const STICK_PX = 24;

function ThinkingText({ text, isGrowing }: ComponentProps<typeof MemoMarkdown>) {
  const frame = useRef<HTMLDivElement>(null);
  const isAtEnd = useRef(true);

  useLayoutEffect(() => {
    if (isAtEnd.current) frame.current?.scrollTo({ top: frame.current.scrollHeight });
  }, [text]);

  return (
    <div
      ref={frame}
      className={styles.text}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        isAtEnd.current = scrollHeight - scrollTop - clientHeight <= STICK_PX;
      }}
    >
      <MemoMarkdown text={text} isGrowing={isGrowing} />
    </div>
  );
}
