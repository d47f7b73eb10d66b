import { useT } from '../preferences/translate.ts';
import { Button } from '../ui/button.tsx';
import { StatusText } from './status-text.tsx';
import styles from './save-bar.module.css';

interface SaveBarProps {
  busy: boolean;
  /** True when there is nothing to save. */
  disabled?: boolean;
  /** The error of the last save attempt. */
  error: string;
  status?: string | false;
  /** Styles `status` as a success. */
  isDone: boolean;
}

/** The footer of a settings form. */
export function SaveBar({ busy, disabled, error, status, isDone }: SaveBarProps) {
  const t = useT();
  const unsaved = busy || disabled ? '' : t('settings.unsaved');
  return (
    <div className={styles.footer}>
      <p role="status">
        <StatusText ok={error ? false : status && isDone ? true : undefined} text={error || status || unsaved} />
      </p>
      <Button kind="primary" type="submit" disabled={busy || disabled}>
        {busy ? t('settings.saving') : t('settings.save')}
      </Button>
    </div>
  );
}

/** Shown in place of settings that failed to load. Renders nothing while they are loading. */
export function LoadFailure({ error, onRetry }: { error: string; onRetry(): void }) {
  const t = useT();
  if (!error) return null;
  return (
    <div className={styles.failure}>
      <p role="alert">{error}</p>
      <Button onClick={onRetry}>{t('settings.retry')}</Button>
    </div>
  );
}
