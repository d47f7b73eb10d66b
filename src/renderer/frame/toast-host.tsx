import { useEffect } from 'react';
import { useToastStore } from '../store/index.ts';
import styles from './toast-host.module.css';

/** Must match the fade-out duration in the style sheet. */
const FADE_OUT_MS = 320;

/** Shows the toast below the page header, where it does not cover the composer. */
export function ToastHost() {
  const toast = useToastStore((state) => state.toast);
  const clearToast = useToastStore((state) => state.clearToast);

  useEffect(() => {
    if (!toast) return;
    const timer = setTimeout(() => clearToast(toast.id), toast.durationMs);
    return () => clearTimeout(timer);
  }, [toast, clearToast]);

  return (
    <div className={styles.host} role="status">
      {toast && (
        <div
          key={toast.id}
          className={styles.toast}
          style={{ animationDelay: `0s, ${Math.max(0, toast.durationMs - FADE_OUT_MS)}ms` }}
          title={toast.detail}
        >
          {toast.message}
        </div>
      )}
    </div>
  );
}
