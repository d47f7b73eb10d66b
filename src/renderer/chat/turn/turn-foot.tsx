import type { ChatMessage, ReferenceItem } from '#shared/chat/chat';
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

interface TurnFootProps {
  question?: ChatMessage;
  answer: string;
  references: readonly ReferenceItem[];
}

/** The actions on a finished answer, and its cost. */
export function TurnFoot({ question, answer, references }: TurnFootProps) {
  const { conversationId } = useChatScope();
  const runId = runKeyFromMessageId(question?.id);
  const roundKey = roundCostKey(conversationId, runId);
  const syncKey = roundCostKey(conversationId, question?.syncInteractionId ?? runId);
  const cost = useAppStore(({ roundCosts }) => roundCosts[roundKey] ?? roundCosts[syncKey]);
  if (!answer && cost === undefined) return null;
  return (
    <div className={styles.actions}>
      {answer && <CopyButton text={answer} toContent={(text) => copyMarkdown(text, references)} iconOnly />}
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
