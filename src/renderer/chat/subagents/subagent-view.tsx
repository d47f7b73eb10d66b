import { useState } from 'react';
import { formatDuration, STATUS_LABEL, type SubagentTask } from '../../chat-model/subagents.ts';
import { formatToolPreview } from '../../chat-model/tool-presentation.ts';
import { Spinner } from '../../ui/spinner.tsx';
import { useClock } from '../../ui/use-clock.ts';
import { ProcessRow, RowSummary } from '../rows/process-row.tsx';
import { ToolDetail, ToolStatusNote } from '../rows/tool-row.tsx';
import { MemberAvatarImg } from '../team/member-avatar.tsx';
import styles from './subagent-view.module.css';

interface SubagentProps {
  subagent: SubagentTask;
  avatar?: string;
}

/** A dispatch among the steps of a turn. */
export function SubagentRow({ subagent, avatar }: SubagentProps) {
  const { alias, name, status } = subagent;
  return (
    <ProcessRow
      icon={<MemberAvatarImg memberId={alias} name={alias} avatar={avatar} />}
      label={alias}
      name={`子代理 ${alias}，${STATUS_LABEL[status]}`}
      note={
        <>
          {name !== alias && <RowSummary>{name}</RowSummary>}
          <ToolStatusNote status={status} />
        </>
      }
      canOpen
      isLive={status === 'running'}
      testId="chat-subagent"
    >
      {() => <SubagentView subagent={subagent} avatar={avatar} />}
    </ProcessRow>
  );
}

/** Shows what a sub-agent was asked to do and what it returned. */
export function SubagentView({ subagent, avatar }: SubagentProps) {
  const { alias, name, typeLabel, background, status, task, output } = subagent;
  const isRunning = status === 'running';
  const now = useClock(isRunning);
  // A call and its result that are stored in one message share its time, so their duration is unknown.
  const duration = isRunning || subagent.updatedAt > subagent.startedAt ? formatDuration(subagent, now) : undefined;
  return (
    <div className={styles.view} data-testid="chat-subagent-view">
      <div className={styles.head}>
        <MemberAvatarImg memberId={alias} name={alias} avatar={avatar} />
        <strong>{alias}</strong>
        <span className={styles.badge}>{typeLabel}</span>
        {background && <span className={styles.badge}>后台</span>}
        <span className={styles.badge}>子代理视角 · 只读</span>
        <span className={styles.status} data-status={status}>
          {isRunning && <Spinner />}
          {STATUS_LABEL[status]}
          {duration && ` · ${duration}`}
        </span>
      </div>
      {name && <p className={styles.name}>{name}</p>}
      {task && <TaskCard task={task} />}
      <ToolDetail
        title="执行产出"
        value={formatToolPreview(output)}
        placeholder={isRunning ? '子代理执行中，产出到达后展示…' : '本次派发没有返回产出'}
      />
    </div>
  );
}

function TaskCard({ task }: { task: string }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div className={styles.task}>
      <span>⛳ 任务</span>
      <RowSummary>{task}</RowSummary>
      <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {isOpen ? '收起' : '展开'}
      </button>
      {isOpen && <p>{task}</p>}
    </div>
  );
}
