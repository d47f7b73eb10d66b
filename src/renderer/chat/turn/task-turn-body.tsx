import { useState } from 'react';
import type { ChatMessage } from '#shared/chat/chat';
import { TODO_TOOL } from '#shared/chat/todo-list';
import { isNonBlank } from '../../chat-model/messages.ts';
import { type ChatRun, isRunActive, pendingApprovals } from '../../chat-model/run.ts';
import { buildTeamTimeline, type TeamTimelineItem } from '../../chat-model/team-timeline.ts';
import type { ChatRunOutcome } from '../../chat-model/turn-outcomes.ts';
import { resolveTurnRun } from '../../chat-model/turn-status.ts';
import {
  endsWithStep,
  isAskUserToolName,
  presentTurnTools,
  turnWork,
  type TurnWork,
} from '../../chat-model/turn-tools.ts';
import type { ChatTurn } from '../../chat-model/turns.ts';
import { useAppStore } from '../../store/index.ts';
import { ApprovalCard } from '../cards/approval-card.tsx';
import { AskUserCard } from '../cards/ask-user-card.tsx';
import { StepInfoCard } from '../rows/step-info-card.tsx';
import type { Team } from '../team/team-context.ts';
import { TeamTimeline } from '../team/team-timeline.tsx';
import { AttachmentBlocks, referencesOf, TurnReferences } from './attachment-blocks.tsx';
import { TurnFoot } from './turn-foot.tsx';
import { TurnHeadline } from './turn-headline.tsx';
import { EmptyAnswer, TurnError, TurnWarnings } from './turn-notices.tsx';
import { TurnSpeaker } from './turn-speaker.tsx';
import { TurnTimeline } from './turn-timeline.tsx';
import { UserBubble } from './user-bubble.tsx';

interface TaskTurnBodyProps {
  turn: ChatTurn;
  /** The question that is answered. The second half of a handoff has one without showing it. */
  question?: ChatMessage;
  run?: ChatRun;
  persisted?: ChatRunOutcome;
  /** Selects the team layout. */
  team?: Team;
  nextTurnStart?: number;
  /** This is the part before a handoff, so the actions on the answer come later. */
  handoffComplete?: boolean;
}

/** The user's message, the agent's steps and its answer. */
export function TaskTurnBody({
  turn,
  question,
  run,
  persisted,
  team,
  nextTurnStart,
  handoffComplete,
}: TaskTurnBodyProps) {
  const isActive = isRunActive(run);
  const [wasWatched, setWatched] = useState(isActive);
  const [choice, setChoice] = useState<boolean>();
  // Steps that were shown while the turn ran stay expanded when it ends.
  if (isActive && !wasWatched) setWatched(true);

  const work = turnWork(turn, run);
  const tools = presentTurnTools(work.tools, run);
  const teamItems = team && teamTimelineOf(turn, run, work, team, nextTurnStart);
  // The rest are listed in a card, e.g. the running calls of a team's lead.
  const placedIds = new Set(
    teamItems
      ? teamItems.map((item) => item.kind === 'tool' && item.tool.id)
      : work.timeline.map((entry) => entry.kind === 'tool' && entry.toolId),
  );
  const steps = tools.filter(({ id, name }) => name !== TODO_TOOL && !isAskUserToolName(name) && !placedIds.has(id));

  const status = resolveTurnRun(turn, run, persisted)?.status ?? 'completed';
  const hasProcess = steps.length > 0 || (!team && work.timeline.some(({ kind }) => kind !== 'text'));
  const blocks = turn.responses.flatMap((response) => response.blocks);
  const hasContent = [work.timeline, work.tools, run?.files ?? [], blocks].some(({ length }) => length > 0);
  // The beginning of a turn that this window has joined is in the history, which may still be loading.
  const endedEmpty = run ? run.status === 'completed' && !run.joinedMidway : persisted?.noResponse;
  const isEmptyAnswer = endedEmpty && !team && !hasContent;
  // The last text is then no answer, but a remark on the steps.
  const hasOnlySteps = status === 'completed' && !team && !handoffComplete && endsWithStep(work);
  const isProcessOpen = choice ?? (wasWatched || hasOnlySteps);
  // A file can be all that was asked for.
  const hasResult = !!run?.files.length || blocks.some(({ type }) => type === 'file' || type === 'image');
  const isCutShort = hasOnlySteps && (!hasResult || work.todos.some((todo) => todo.status !== 'completed'));
  const isGrowing = isActive && run.askUser === undefined;
  const asked = useAppStore(({ askedExperts }) => askedExperts[turn.user?.id ?? '']);
  // Not recorded are questions from other devices, and one that is still being sent.
  const precedesTeam = nextTurnStart !== undefined && nextTurnStart <= (team?.session.firstEventAt ?? 0);
  const isWithoutTeam = precedesTeam || (team?.isSummoned && (run ?? persisted)?.expertNone);
  const isOfTeam = asked ? asked.isTeam : !isWithoutTeam;
  const [approval] = pendingApprovals(run);
  const texts = (teamItems ?? work.timeline)
    .flatMap((entry) => (entry.kind === 'text' || entry.kind === 'speech' ? [entry.text.trim()] : []))
    .filter(isNonBlank);
  const references = referencesOf(turn, run);

  return (
    <>
      {turn.user && (
        <>
          <span className="visually-hidden">你：</span>
          <UserBubble message={turn.user} />
        </>
      )}
      <TurnSpeaker turn={turn} run={run ?? persisted} asked={asked} team={isOfTeam ? team : undefined} />
      {(hasProcess || team || status !== 'completed') && (
        <TurnHeadline
          turn={turn}
          run={run}
          persisted={persisted}
          tools={tools}
          stepCount={work.timeline.filter(({ kind }) => kind === 'tool').length}
          teamBusyWorking={team?.isBusy ?? false}
          isProcessOpen={hasProcess ? isProcessOpen : undefined}
          onToggle={() => setChoice(!isProcessOpen)}
        />
      )}
      {isProcessOpen && <StepInfoCard status={status} tools={steps} run={run} />}
      {teamItems ? (
        <TeamTimeline items={teamItems} team={team} run={run} isActive={isActive} isGrowing={isGrowing} />
      ) : (
        <TurnTimeline
          work={{ ...work, tools }}
          run={run}
          isWorking={isActive || status === 'running'}
          isProcessOpen={isProcessOpen}
          isGrowing={isGrowing}
        />
      )}
      {status !== 'error' && <TurnWarnings turn={turn} run={run} />}
      <TurnError turn={turn} run={run} persisted={persisted} />
      {(isEmptyAnswer || isCutShort) && <EmptyAnswer hasSteps={isCutShort} />}
      <TurnReferences references={references} />
      <AttachmentBlocks turn={turn} run={run} />
      {/* Last, where the list stays scrolled to: many files would push them out of sight. */}
      {approval && <ApprovalCard approval={approval} />}
      {run?.askUser && <AskUserCard key={run.askUser.id} prompt={run.askUser} />}
      {!isActive && status !== 'running' && !handoffComplete && (
        // The actions apply to the texts on the screen. Another device may still be writing the answer.
        <TurnFoot
          question={question}
          answer={texts.slice(isProcessOpen || team ? 0 : -1).join('\n\n')}
          references={references}
        />
      )}
    </>
  );
}

function teamTimelineOf(
  turn: ChatTurn,
  run: ChatRun | undefined,
  { timeline }: TurnWork,
  { activities }: Team,
  nextTurnStart: number | undefined,
): TeamTimelineItem[] {
  // An unfinished stored answer repeats what the run holds.
  const responses = turn.responses.filter(({ outcome }) => !(run && outcome === 'open'));
  const marks = run ? timeline.flatMap((entry) => (entry.kind === 'compact' ? [entry.mark] : [])) : [];
  // A compaction that the end of the turn cut off never reports its result.
  const live = marks.filter(({ status }) => status !== 'compressing' || isRunActive(run));
  const window = { from: turn.user?.createdAt, before: nextTurnStart };
  return buildTeamTimeline({ ...turn, responses }, run, activities, window, { history: true, live });
}
