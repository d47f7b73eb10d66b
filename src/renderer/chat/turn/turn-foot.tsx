import type { ChatMessage } from '#shared/chat/chat';
import { runKeyFromMessageId } from '#shared/chat/message-order';
import { textFromMessage } from '../../chat-model/messages.ts';
import { ReportButton } from '../../complaint/report-button.tsx';
import { VoteButtons } from '../../feedback/vote-buttons.tsx';
import { copyMarkdown } from '../../markdown/markdown-html.ts';
import { useAppStore } from '../../store/index.ts';
import { roundCostKey } from '../../store/round-costs.ts';
import { CopyButton } from '../../ui/copy-button.tsx';
import { useChatScope } from './chat-scope.ts';
import { RoundCostChip } from './round-cost-chip.tsx';
import styles from './task-turn.module.css';

/** The actions on a finished answer, and its cost. */
export function TurnFoot({ question, answer }: { question?: ChatMessage; answer: string }) {
  const { conversationId } = useChatScope();
  const runId = runKeyFromMessageId(question?.id);
  const roundKey = roundCostKey(conversationId, runId);
  const syncKey = roundCostKey(conversationId, question?.syncInteractionId ?? runId);
  const cost = useAppStore(({ roundCosts }) => roundCosts[roundKey] ?? roundCosts[syncKey]);
  if (!answer && cost === undefined) return null;
  return (
    <div className={styles.actions}>
      {answer && <CopyButton text={answer} toContent={copyMarkdown} iconOnly />}
      {answer && question && runId && (
        <VoteButtons
          answerKey={roundKey}
          conversationId={conversationId}
          runId={runId}
          question={textFromMessage(question)}
          answer={answer}
        />
      )}
      {answer && <ReportButton content={answer} contentId={runId} conversationId={conversationId} />}
      <RoundCostChip cost={cost} />
    </div>
  );
}
