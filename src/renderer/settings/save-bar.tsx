import { useT } from '../preferences/translate.ts';
import { Button } from '../ui/button.tsx';
import { FailedState, LoadingState } from '../ui/page/page-state.tsx';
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
    <div className={styles.footer} data-unsaved={unsaved !== '' || undefined}>
      <p role="status">
        <StatusText ok={error ? false : status && isDone ? true : undefined} text={error || status || unsaved} />
      </p>
      <Button kind="primary" type="submit" disabled={busy || disabled}>
        {busy ? t('settings.saving') : t('settings.save')}
      </Button>
    </div>
  );
}

/** Shown in place of settings that are not loaded. */
export function SettingsPlaceholder({ error, onRetry }: { error: string; onRetry(): void }) {
  const t = useT();
  if (!error) return <LoadingState text={t('settings.loading')} />;
  return <FailedState text={error} retryLabel={t('settings.retry')} onRetry={onRetry} />;
}
