import { memo, use } from 'react';
import { MemoMarkdown } from '../../markdown/memo-markdown.tsx';
import { BalanceContext } from './chat-scope.ts';
import { shouldShowMembershipPrompt } from './error-texts.ts';
import { ChatErrorNotice } from './turn-notices.tsx';
import styles from './task-turn.module.css';

export const AnswerBlock = memo(function AnswerBlock({ text, isGrowing }: { text: string; isGrowing: boolean }) {
  if (shouldShowMembershipPrompt(text, use(BalanceContext))) return <ChatErrorNotice error={text} />;
  return (
    <div
      className={`${styles.answer} zarn-chat-markdown`}
      data-growing={isGrowing}
      // Setting it copies the whole answer, which is too slow for every streamed chunk.
      data-copy-text={isGrowing ? undefined : text}
      data-testid="chat-answer"
    >
      <MemoMarkdown text={text} isGrowing={isGrowing} />
    </div>
  );
});
