import { useT } from '../preferences/translate.ts';
import { Button } from '../ui/button.tsx';
import styles from './save-bar.module.css';

interface SaveBarProps {
  busy: boolean;
  /** There is nothing to save. */
  disabled?: boolean;
  /** Why the last attempt failed. */
  error: string;
  status?: string | false;
  /** The status tells of a success. */
  isDone: boolean;
}

/** Ends the form of a settings page. */
export function SaveBar({ busy, disabled, error, status, isDone }: SaveBarProps) {
  const t = useT();
  return (
    <div className={styles.footer}>
      <p role="status" className={error ? styles.error : isDone ? styles.saved : undefined}>
        {error || status}
      </p>
      <Button kind="primary" type="submit" disabled={busy || disabled}>
        {busy ? t('settings.saving') : t('settings.save')}
      </Button>
    </div>
  );
}

/** In place of settings that are not there: nothing while they are being read. */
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
