import { useEffect } from 'react';
import { useToastStore } from '../store/index.ts';
import styles from './toast-host.module.css';

/** As long as its fade-out in the style sheet. */
const LEAVING_MS = 320;

/** The one toast, below the head of the page it stands in: at its foot the user writes and chooses. */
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
          style={{ animationDelay: `0s, ${Math.max(0, toast.durationMs - LEAVING_MS)}ms` }}
          title={toast.detail}
        >
          {toast.message}
        </div>
      )}
    </div>
  );
}
