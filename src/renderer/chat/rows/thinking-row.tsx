import { Brain } from 'lucide-react';
import { type ComponentProps, memo, useLayoutEffect, useRef } from 'react';
import { MemoMarkdown } from '../../markdown/memo-markdown.tsx';
import { ProcessRow, RowSummary, RowText } from './process-row.tsx';
import { ThinkingLine } from './thinking-line.tsx';

const UNAVAILABLE = '模型未提供可展示的思考内容';

interface ThinkingRowProps {
  text: string;
  /** The model reasoned but did not disclose the text. */
  unavailable?: boolean;
  active: boolean;
}

export const ThinkingRow = memo(function ThinkingRow({ text, unavailable = false, active }: ThinkingRowProps) {
  return (
    <ProcessRow
      icon={<Brain />}
      label="深度思考"
      title="点击展开完整思考过程"
      collapsedNote={
        active && (!text && unavailable ? <RowSummary>{UNAVAILABLE}</RowSummary> : <ThinkingLine text={text} />)
      }
      canOpen={text !== '' || unavailable}
      isLive={active}
      testId="chat-thinking"
    >
      {() => <ThinkingText text={text || UNAVAILABLE} isGrowing={active} />}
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
    <RowText
      ref={frame}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        isAtEnd.current = scrollHeight - scrollTop - clientHeight <= STICK_PX;
      }}
    >
      <MemoMarkdown text={text} isGrowing={isGrowing} />
    </RowText>
  );
}
