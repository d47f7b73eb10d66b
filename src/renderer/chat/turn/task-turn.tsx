import { memo, useState } from 'react';
import type { ChatMessage, TurnTimelineEntry } from '#shared/chat/chat';
import { runKeyFromMessageId } from '#shared/chat/message-order';
import { textFromMessage } from '../../chat-model/messages.ts';
import { isRunActive, pendingApprovals } from '../../chat-model/run.ts';
import type { ChatRunOutcome } from '../../chat-model/turn-outcomes.ts';
import { resolveTurnRun } from '../../chat-model/turn-status.ts';
import { presentTurnTools, turnWork } from '../../chat-model/turn-tools.ts';
import { type ChatTurn, liveRunForTurn } from '../../chat-model/turns.ts';
import { ReportButton } from '../../complaint/report-button.tsx';
import { VoteButtons } from '../../feedback/vote-buttons.tsx';
import { useAppStore } from '../../store/index.ts';
import { roundCostKey } from '../../store/round-costs.ts';
import { CopyButton } from '../../ui/copy-button.tsx';
import { ApprovalCard } from '../cards/approval-card.tsx';
import { AskUserCard } from '../cards/ask-user-card.tsx';
import { CompactDivider } from '../rows/compact-divider.tsx';
import { AttachmentBlocks } from './attachment-blocks.tsx';
import { RoundCostChip } from './round-cost-chip.tsx';
import { TurnHeadline } from './turn-headline.tsx';
import { TurnError, TurnWarnings } from './turn-notices.tsx';
import { TurnTimeline } from './turn-timeline.tsx';
import { UserBubble } from './user-bubble.tsx';
import styles from './task-turn.module.css';

export interface TaskTurnProps {
  turn: ChatTurn;
  conversationId: string;
  isLastTurn: boolean;
  /** The locally stored outcome, for turns whose history doesn't record one. */
  persisted?: ChatRunOutcome;
}

/** One turn: the user's message, the agent's steps and its answer. */
export const TaskTurn = memo(function TaskTurn({ turn, conversationId, isLastTurn, persisted }: TaskTurnProps) {
  const latestRun = useAppStore((state) => (isLastTurn ? state.runs[conversationId] : undefined));
  const run = liveRunForTurn(turn, latestRun, isLastTurn);
  const isActive = isRunActive(run);
  const [wasWatched, setWatched] = useState(isActive);
  const [choice, setChoice] = useState<boolean>();
  // Steps that were shown while the turn ran stay expanded when it ends.
  if (isActive && !wasWatched) setWatched(true);
  const isProcessOpen = choice ?? wasWatched;

  const work = turnWork(turn, run);
  const tools = presentTurnTools(work.tools, run);
  const hasProcess = work.timeline.some(({ kind }) => kind !== 'text');
  const isPlainAnswer = !hasProcess && (resolveTurnRun(turn, run, persisted)?.status ?? 'completed') === 'completed';
  const [approval] = pendingApprovals(run);

  return (
    <>
      {turn.user && <UserBubble message={turn.user} />}
      {!isPlainAnswer && (
        <TurnHeadline
          turn={turn}
          run={run}
          persisted={persisted}
          tools={tools}
          stepCount={work.timeline.filter(({ kind }) => kind === 'tool').length}
          isProcessOpen={hasProcess ? isProcessOpen : undefined}
          onToggle={() => setChoice(!isProcessOpen)}
        />
      )}
      {isProcessOpen && <Compactions turn={turn} />}
      <TurnTimeline
        work={{ ...work, tools }}
        isProcessOpen={isProcessOpen}
        isGrowing={isActive && run.askUser === undefined}
      />
      {isProcessOpen && <TurnWarnings turn={turn} />}
      <TurnError turn={turn} run={run} persisted={persisted} />
      {approval && <ApprovalCard approval={approval} />}
      {run?.askUser && <AskUserCard key={run.askUser.id} prompt={run.askUser} />}
      <AttachmentBlocks turn={turn} run={run} />
      {!isActive && (
        <TurnFoot
          timeline={work.timeline}
          isProcessOpen={isProcessOpen}
          question={turn.user}
          conversationId={conversationId}
        />
      )}
    </>
  );
});

interface TurnFootProps {
  timeline: readonly TurnTimelineEntry[];
  isProcessOpen: boolean;
  question?: ChatMessage;
  conversationId: string;
}

function TurnFoot({ timeline, isProcessOpen, question, conversationId }: TurnFootProps) {
  const runId = runKeyFromMessageId(question?.id);
  const roundKey = roundCostKey(conversationId, runId);
  const cost = useAppStore(({ roundCosts }) => roundCosts[roundKey]);
  const texts = timeline.flatMap((entry) => (entry.kind === 'text' && entry.text.trim()) || []);
  // Use only the visible text.
  const answer = texts.slice(isProcessOpen ? 0 : -1).join('\n\n');
  if (!answer && cost === undefined) return null;
  return (
    <div className={styles.actions}>
      {answer && <CopyButton text={answer} iconOnly />}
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

function Compactions({ turn }: { turn: ChatTurn }) {
  return turn.responses.flatMap(({ id, blocks }) =>
    blocks.map(
      (block, index) =>
        block.type === 'text' &&
        block.trace === 'compact' && <CompactDivider key={`${id}-${index}`} stats={block.compactStats} />,
    ),
  );
}
