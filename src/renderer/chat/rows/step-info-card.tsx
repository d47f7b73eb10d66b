import { ChevronDown, CircleCheck, CircleHelp } from 'lucide-react';
import { useState } from 'react';
import { type ChatRun, type ChatRunTool, type TurnStatus, waitsForUser } from '../../chat-model/run.ts';
import { Spinner } from '../../ui/spinner.tsx';
import { StreamText } from './stream-text.tsx';
import { ToolRow } from './tool-row.tsx';
import styles from './step-info-card.module.css';

const AT_WORK = { icon: <Spinner />, title: '任务正在处理中，请稍候~' };
const CUT_OFF = { icon: <span className={styles.failed}>⚠</span>, title: '任务处理中断了~' };

const STEP_STATES: Record<TurnStatus, typeof AT_WORK> = {
  submitting: AT_WORK,
  running: AT_WORK,
  waiting: AT_WORK,
  stopping: AT_WORK,
  silent: { icon: <CircleHelp />, title: '没有收到新的进展' },
  completed: { icon: <CircleCheck className={styles.done} />, title: '任务处理已完成~' },
  aborted: CUT_OFF,
  error: CUT_OFF,
};

interface StepInfoCardProps {
  status: TurnStatus;
  tools: readonly ChatRunTool[];
  run?: ChatRun;
  showInlineParam?: boolean;
}

/** Lists tool calls under the state of their run. */
export function StepInfoCard({ status, tools, run, showInlineParam }: StepInfoCardProps) {
  const [isOpen, setOpen] = useState(true);
  if (tools.length === 0) return null;
  const { icon, title } = STEP_STATES[status];
  return (
    <div className={styles.card} data-testid="chat-steps">
      <button type="button" className={styles.head} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {icon}
        <span className={styles.title} title={title}>
          <StreamText text={title} />
        </span>
        <span className={styles.count}>{`${tools.length} 步`}</span>
        <ChevronDown className={styles.chevron} />
      </button>
      {isOpen && (
        <div className={styles.steps}>
          {tools.map((tool) => (
            <ToolRow key={tool.id} tool={tool} showInlineParam={showInlineParam} isWaiting={waitsForUser(tool, run)} />
          ))}
        </div>
      )}
    </div>
  );
}
