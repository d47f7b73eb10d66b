import { ListChecks } from 'lucide-react';
import { use, useMemo } from 'react';
import { ArtifactSection } from '../../artifacts/artifact-list.tsx';
import { useConversationArtifacts } from '../../artifacts/use-conversation-artifacts.ts';
import type { ChatRun } from '../../chat-model/run.ts';
import { resolveTurnRun } from '../../chat-model/turn-status.ts';
import { presentTurnTools, turnTools, turnWork } from '../../chat-model/turn-tools.ts';
import { assignPersistedTurnRuns, type ChatTurn, liveRunForTurn } from '../../chat-model/turns.ts';
import { turnOutcomes, useAppStore } from '../../store/index.ts';
import { TeamContext } from '../team/team-context.ts';
import { useChatScope } from '../turn/chat-scope.ts';
import { TaskListPanel } from './task-list-panel.tsx';
import { TeamMemberPanel } from './team-member-panel.tsx';
import styles from './task-panel.module.css';

export function TaskPanelToggle({ isOpen, onToggle }: { isOpen: boolean; onToggle(): void }) {
  return (
    <button
      type="button"
      className={styles.toggle}
      aria-expanded={isOpen}
      data-testid="chat-task-panel-toggle"
      onClick={onToggle}
    >
      <ListChecks />
      任务面板
    </button>
  );
}

interface TaskPanelProps {
  turns: readonly ChatTurn[];
  /** Each increase scrolls to the files. */
  artifactsRequest: number;
}

/** Shows the progress of the latest turn that used tools, and the files of all turns. */
export function TaskPanel({ turns, artifactsRequest }: TaskPanelProps) {
  const { conversationId, hostPath, onOpenFilePreview } = useChatScope();
  const latestRun = useAppStore((state) => state.runs[conversationId]);
  // Not always the last turn: the phone can ask while one is running here.
  const liveIndex = turns.findLastIndex((turn, at) => liveRunForTurn(turn, latestRun, at === turns.length - 1));
  const liveRun = liveIndex >= 0 ? latestRun : undefined;
  const storedIndex = useMemo(() => turns.findLastIndex((turn) => turnTools(turn).length > 0), [turns]);
  const index = liveRun?.tools.length ? liveIndex : storedIndex;
  const artifacts = useConversationArtifacts(conversationId);
  const team = use(TeamContext);

  return (
    <aside className={styles.panel} aria-label="任务面板" data-testid="chat-task-panel">
      {team && <TeamMemberPanel team={team} />}
      {index >= 0 && <TurnProgress turns={turns} index={index} run={index === liveIndex ? liveRun : undefined} />}
      <ArtifactSection
        artifacts={artifacts}
        hostPath={hostPath}
        conversationId={conversationId}
        // With nothing else to show, the list starts open.
        openRequest={artifactsRequest + Number(index < 0)}
        variant={team ? 'team' : 'task'}
        onOpen={onOpenFilePreview}
      />
      {index < 0 && artifacts.length === 0 && !team && (
        <p className={styles.empty}>任务的步骤、子代理和产物会显示在这里</p>
      )}
    </aside>
  );
}

function TurnProgress({ turns, index, run }: { turns: readonly ChatTurn[]; index: number; run?: ChatRun }) {
  const { conversationId } = useChatScope();
  const outcomes = turnOutcomes.readConversationRunOutcomes(conversationId);
  const persisted = useMemo(() => assignPersistedTurnRuns(outcomes, turns), [outcomes, turns]);
  const turn = turns[index]!;
  const { tools, todos } = turnWork(turn, run);
  const status = resolveTurnRun(turn, run, persisted[index])?.status ?? 'completed';
  return <TaskListPanel tools={presentTurnTools(tools, run)} todos={todos} status={status} run={run} />;
}
