import { SquareCheck, X } from 'lucide-react';
import { createPortal } from 'react-dom';
import { useShallow } from 'zustand/react/shallow';
import { visibleText } from '#shared/lib/visible-text';
import { cancelTransferTask, useUploadTaskStore } from '../transfers/index.ts';
import type { UploadTask } from '../transfers/transfer-store.ts';
import { useContentCenterX } from '../ui/content-center.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { formatSize, formatSpeed, percentOf } from './formats.ts';
import { useNow } from './use-now.ts';
import styles from './transfer-cards.module.css';

const UPLOAD_SCOPE = '云空间';

export function UploadTaskCards() {
  useContentCenterX();
  const tasks = useUploadTaskStore((state) => state.tasks);
  if (tasks.length === 0) return null;
  return createPortal(
    <section className={styles.stack} aria-label="传输任务">
      {tasks.map((task) => (
        <UploadTaskCard key={task.id} task={task} />
      ))}
    </section>,
    document.body,
  );
}

function UploadTaskCard({ task }: { task: UploadTask }) {
  const { id, kind, name, status, done, total } = task;
  const isDownload = kind === 'download';
  const verb = isDownload ? '下载' : '上传';
  const action = task.cancelLabel ?? verb;
  const label = visibleText(
    task.progressLabel ?? `正在${verb}${name}${total > 1 ? '' : ' '}到${isDownload ? '本地' : UPLOAD_SCOPE}`,
  );
  return (
    <div className={styles.card} data-testid="transfer-card" data-status={status} title={task.detail}>
      {status === 'success' && <SquareCheck className={styles.check} />}
      <div className={styles.body}>
        <p role="status">
          {status === 'uploading' && (total > 1 ? `${label} ${done}/${total}` : label)}
          {status === 'success' && visibleText(task.successLabel ?? (isDownload ? '已下载完成' : '已成功上传'))}
          {status === 'canceled' && `文件已取消${action}`}
        </p>
        {status === 'uploading' && <TransferProgressBar task={task} />}
      </div>
      {status === 'uploading' && <IconButton icon={X} label={`取消${action}`} onClick={() => cancelTransferTask(id)} />}
    </div>
  );
}

function TransferProgressBar({ task }: { task: UploadTask }) {
  const { bytesLoaded: loaded, bytesTotal: total } = task;
  const speed = formatSpeed(task.bytesPerSecond);
  const text =
    total > 0
      ? `${formatSize(loaded)} / ${formatSize(total)}（${percentOf(loaded, total)}%）${speed && ` · ${speed}`}`
      : `传输中…${speed && ` ${speed}`}`;
  return (
    <>
      <progress
        className={styles.bar}
        aria-label={task.name}
        max={total || undefined}
        value={total > 0 ? loaded : undefined}
      />
      <small>{loaded <= 0 && task.done <= 0 ? <Preparing task={task} /> : text}</small>
    </>
  );
}

function Preparing({ task: { startedAt, bytesTotal } }: { task: UploadTask }) {
  const seconds = Math.round((useNow() - startedAt) / 1000);
  return `准备中…${bytesTotal > 0 ? `（共 ${formatSize(bytesTotal)}）` : ''}${seconds >= 2 ? ` 已等待 ${seconds}s` : ''}`;
}

export function RowTransferBadge({ rowId, label }: { rowId: string; label: string }) {
  const { loaded, total, speed } = useUploadTaskStore(useShallow((state) => state.rowBytes(rowId)));
  const text = loaded > 0 && total > 0 ? `${label} ${percentOf(loaded, total)}%` : `${label}…`;
  const details = [total > 0 && `${formatSize(loaded)} / ${formatSize(total)}`, formatSpeed(speed)]
    .filter(Boolean)
    .join(' · ');
  return (
    <span className={styles.badge} title={`${text}  ${details}`.trimEnd()}>
      {text}
    </span>
  );
}
