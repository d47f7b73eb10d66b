import { ChevronDown, CircleCheck } from 'lucide-react';
import { useState } from 'react';
import { type ChatRun, type ChatRunTool, type RunStatus, waitsForUser } from '../../chat-model/run.ts';
import { Spinner } from '../../ui/spinner.tsx';
import { StreamText } from './stream-text.tsx';
import { ToolRow } from './tool-row.tsx';
import styles from './step-info-card.module.css';

const STEP_STATES = {
  running: { icon: <Spinner />, title: '任务正在处理中，请稍候~' },
  completed: { icon: <CircleCheck className={styles.done} />, title: '任务处理已完成~' },
  failed: { icon: <span className={styles.failed}>⚠</span>, title: '任务处理中断了~' },
};

function stepState(status: RunStatus): keyof typeof STEP_STATES {
  if (status === 'completed') return 'completed';
  return status === 'error' || status === 'aborted' ? 'failed' : 'running';
}

interface StepInfoCardProps {
  status: RunStatus;
  tools: readonly ChatRunTool[];
  run?: ChatRun;
  showInlineParam?: boolean;
}

/** Lists tool calls under the state of their run. */
export function StepInfoCard({ status, tools, run, showInlineParam }: StepInfoCardProps) {
  const [isOpen, setOpen] = useState(true);
  if (tools.length === 0) return null;
  const { icon, title } = STEP_STATES[stepState(status)];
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
