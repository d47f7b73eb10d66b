import { CircleAlert, Inbox, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '../button.tsx';
import { Spinner } from '../spinner.tsx';
import styles from './page-state.module.css';

interface EmptyStateProps {
  icon?: LucideIcon;
  text: string;
  hint?: string;
  action?: ReactNode;
}

export function EmptyState({ icon: Icon = Inbox, text, hint, action }: EmptyStateProps) {
  return (
    <div className={styles.state}>
      <Icon aria-hidden />
      <p>{text}</p>
      {hint && <p className={styles.hint}>{hint}</p>}
      {action}
    </div>
  );
}

export function LoadingState({ text = '加载中…' }: { text?: string }) {
  return (
    <div className={`${styles.state} ${styles.loading}`} role="status">
      <Spinner />
      <p>{text}</p>
    </div>
  );
}

interface FailedStateProps {
  text: string;
  retryLabel?: string;
  onRetry(): void;
}

export function FailedState({ text, retryLabel = '重试', onRetry }: FailedStateProps) {
  return (
    <div className={styles.state} role="alert">
      <CircleAlert aria-hidden />
      <p>{text}</p>
      <Button onClick={() => onRetry()}>{retryLabel}</Button>
    </div>
  );
}
