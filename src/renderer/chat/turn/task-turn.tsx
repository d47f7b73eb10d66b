import { memo, use, useCallback, useMemo } from 'react';
import { splitExpertHandoffTurn } from '../../chat-model/handoff-split.ts';
import type { ChatRunOutcome } from '../../chat-model/turn-outcomes.ts';
import { type ChatTurn, liveRunForTurn } from '../../chat-model/turns.ts';
import { ChatLinkOpenContext } from '../../markdown/chat-link-context.ts';
import { useAppStore } from '../../store/index.ts';
import { TeamContext } from '../team/team-context.ts';
import { AnswerContext, useChatScope } from './chat-scope.ts';
import { TaskTurnBody } from './task-turn-body.tsx';

export interface TaskTurnProps {
  turn: ChatTurn;
  isLastTurn: boolean;
  /** The locally stored outcome, for turns whose history doesn't record one. */
  persisted?: ChatRunOutcome;
  /** When the next turn's question was asked. */
  nextTurnStart?: number;
}

/** One turn. If an expert took it over, their part is shown as a second body. */
export const TaskTurn = memo(function TaskTurn({ turn, isLastTurn, persisted, nextTurnStart }: TaskTurnProps) {
  const { conversationId, onOpenFilePreview } = useChatScope();
  const team = use(TeamContext);
  const ownOrLatestRun = useAppStore(({ runs: { [conversationId]: latest } }) =>
    isLastTurn || latest?.userMessageId === turn.user?.id ? latest : undefined,
  );
  const run = liveRunForTurn(turn, ownOrLatestRun, isLastTurn);
  const split = splitExpertHandoffTurn(turn, run);
  const files = run?.files;
  const answer = useMemo(() => ({ turn, files }), [turn, files]);
  const openLink = useCallback((name: string) => onOpenFilePreview(name, answer), [onOpenFilePreview, answer]);
  return (
    <AnswerContext value={answer}>
      <ChatLinkOpenContext value={openLink}>
        {split?.before && <TaskTurnBody turn={split.before} handoffComplete />}
        <TaskTurnBody
          turn={split?.after ?? turn}
          question={turn.user}
          run={split ? split.run : run}
          persisted={persisted}
          team={split ? undefined : team}
          nextTurnStart={nextTurnStart}
        />
      </ChatLinkOpenContext>
    </AnswerContext>
  );
});
