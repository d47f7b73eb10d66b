import { History } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { CronRun, CronScope, CronTask } from '#shared/cron/cron';
import { zarn } from '../../bridge/zarn.ts';
import { useAppStore } from '../../store/index.ts';
import { Button } from '../../ui/button.tsx';
import { CloseButton } from '../../ui/close-button.tsx';
import { ModalShell } from '../../ui/modal-shell.tsx';
import { EmptyState, FailedState, LoadingState } from '../../ui/page/page-state.tsx';
import { useOpenConversation } from '../use-open-conversation.ts';
import { cronRunDisplayName, cronRunJumpTarget, groupByLocalDay } from './run-model.ts';
import { RunSummary } from './run-summary.tsx';
import { TimelineRow } from './timeline-row.tsx';
import { useCronRunHoverCard } from './use-hover-card.tsx';
import styles from './runs.module.css';

const RUNS_PER_PAGE = 20;
/** The cloud doesn't announce that a run has started or ended. */
const CLOUD_POLL_MS = 5000;

interface TaskRunsProps {
  /** Omit it to show the runs of all tasks. */
  task?: CronTask;
  scope: CronScope;
  onClose(): void;
}

export function TaskRunsModal({ task, scope, onClose }: TaskRunsProps) {
  const [count, setCount] = useState(RUNS_PER_PAGE);
  // The extra run tells whether there are more.
  const { runs, hasFailed, retry } = useRuns(task, scope, count + 1);
  const [detail, setDetail] = useState<CronRun>();
  const hover = useCronRunHoverCard();
  const openConversation = useOpenConversation();

  function activateRun(run: CronRun): void {
    hover.hide();
    const target = cronRunJumpTarget(run);
    const { conversations, conversationsLoaded } = useAppStore.getState();
    const isGone = conversationsLoaded && !conversations.some(({ id }) => id === target?.conversationId);
    if (!target || isGone) setDetail(run);
    else void openConversation(target.conversationId, target.focusMessageId);
  }

  const shown = runs?.slice(0, count) ?? [];
  return (
    <ModalShell width={560} label="运行记录" onClose={onClose}>
      <div className={styles.head}>
        <h2>运行记录</h2>
        <p>{task ? cronRunDisplayName(task.name) : '全部任务'}</p>
      </div>
      <CloseButton onClose={onClose} />
      <div className={styles.timeline}>
        {!runs &&
          (hasFailed ? <FailedState text="运行记录加载失败，请稍后重试。" onRetry={retry} /> : <LoadingState />)}
        {runs?.length === 0 && <EmptyState icon={History} text="暂无运行记录" />}
        {groupByLocalDay(shown, (run) => run.startedAt).map(({ dayKey, label, items }) => (
          <div key={dayKey}>
            <h3>{label}</h3>
            <ul>
              {items.map((run) => (
                <TimelineRow
                  key={run.id}
                  run={run}
                  isLast={run === shown.at(-1)}
                  showTaskName={!task}
                  onPreview={hover.show}
                  onPreviewEnd={hover.hideSoon}
                  onActivate={activateRun}
                />
              ))}
            </ul>
          </div>
        ))}
        {runs && runs.length > count && <Button onClick={() => setCount(count * 2)}>加载更多</Button>}
      </div>
      {hover.card}
      {detail && (
        <RunDetailModal run={runs?.find(({ id }) => id === detail.id) ?? detail} onClose={() => setDetail(undefined)} />
      )}
    </ModalShell>
  );
}

function RunDetailModal({ run, onClose }: { run: CronRun; onClose(): void }) {
  return (
    <ModalShell width={640} label="运行记录详情" onClose={onClose}>
      <CloseButton onClose={onClose} />
      <RunSummary run={run} />
    </ModalShell>
  );
}

/** Lists the runs and follows their changes. A failure keeps the runs that are shown. */
function useRuns(task: CronTask | undefined, scope: CronScope, limit: number) {
  const [runs, setRuns] = useState<CronRun[]>();
  const [hasFailed, setFailed] = useState(false);
  const [attempt, setAttempt] = useState(0);

  useEffect(() => {
    let latest = 0;
    let timer: number | undefined;
    async function list(): Promise<void> {
      const seq = ++latest;
      const listed = await zarn.cron.listRuns(task?.id, limit, scope).catch(() => undefined);
      if (seq !== latest) return;
      // After a failure too, or a run that is shown as running would never end.
      if (scope === 'cloud-pc') timer = window.setTimeout(() => void list(), CLOUD_POLL_MS);
      setFailed(!listed);
      if (listed) setRuns(task ? listed.map((run) => ({ ...run, taskName: run.taskName || task.name })) : listed);
    }
    void list();
    const stop = scope === 'my-pc' ? zarn.cron.onChanged(() => void list()) : undefined;
    return () => {
      latest += 1;
      clearTimeout(timer);
      stop?.();
    };
  }, [task, scope, limit, attempt]);

  function retry(): void {
    setFailed(false);
    setAttempt(attempt + 1);
  }
  return { runs, hasFailed, retry };
}
