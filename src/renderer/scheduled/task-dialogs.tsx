/*
 * Holds the two questions that a task card may ask: whether to go on although a run seems to be
 * under way, and whether to delete the task. Both only show text and pass clicks on; the card
 * decides when they are mounted and what confirming does.
 */
import { CircleAlert } from 'lucide-react';
import { Button } from '../ui/button.tsx';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { MessageModal } from '../ui/message-modal.tsx';
import styles from './task-card.module.css';

/**
 * Each rest continues the sentence after the quoted task name, so it can't stand alone. The
 * confirm labels must match what the card does: "active" opens the conversation, "stale" starts
 * another run.
 */
const BUSY_TEXTS = {
  active: { title: '任务执行中', rest: '当前仍在执行中，可直接进入对话进行查看。', confirm: '进入对话' },
  stale: {
    title: '立即执行',
    rest: '的上一轮仍显示为执行中，可能因执行被中断或应用重启而未收口。继续执行会再发起一轮，是否继续？',
    confirm: '仍要执行',
  },
};

interface RunBusyProps {
  taskName: string;
  /** "stale" if the last run still shows as running, but nothing tracks it. */
  mode: 'active' | 'stale';
  onCancel(): void;
  onConfirm(): void;
}

export function RunBusyConfirmDialog({ taskName, mode, onCancel, onConfirm }: RunBusyProps) {
  const { title, rest, confirm } = BUSY_TEXTS[mode];
  return (
    <MessageModal
      title={title}
      icon={<CircleAlert className={styles.alert} aria-hidden />}
      onClose={onCancel}
      buttons={
        <>
          <Button onClick={onCancel}>取消</Button>
          <Button kind="primary" onClick={onConfirm}>
            {confirm}
          </Button>
        </>
      }
    >
      任务「<b>{taskName}</b>」{rest}
    </MessageModal>
  );
}

interface DeleteProps {
  taskName: string;
  onCancel(): void;
  onConfirm(): Promise<void>;
}

export function DeleteCronConfirmDialog({ taskName, onCancel, onConfirm }: DeleteProps) {
  return (
    <ConfirmModal
      title="删除定时任务"
      desc={
        <>
          确定删除「<b>{taskName}</b>」吗？删除后任务将不再执行，且无法恢复。
        </>
      }
      confirmText="确认删除"
      busyText="删除中…"
      danger
      onConfirm={onConfirm}
      onClose={onCancel}
    />
  );
}
