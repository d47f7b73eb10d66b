import { useCallback, useEffect, useState } from 'react';

interface ErrorSnapshot {
  error: string;
  /** The line is fading out. */
  closing: boolean;
  /** Counts the messages, so that a view can restart its animation. */
  seq: number;
}

/** An error line that disappears by itself. */
export function useAutoDismissError(dismissMs = 3000, fadeMs = 180) {
  const [snapshot, setSnapshot] = useState<ErrorSnapshot>({ error: '', closing: false, seq: 0 });
  const { error, seq } = snapshot;

  const showError = useCallback((text: string) => {
    if (text) setSnapshot((last) => ({ error: text, closing: false, seq: last.seq + 1 }));
  }, []);
  const clearError = useCallback(() => {
    setSnapshot((last) => (last.error ? { error: '', closing: false, seq: last.seq } : last));
  }, []);

  useEffect(() => {
    if (!error) return undefined;
    const timers = [
      setTimeout(() => setSnapshot({ error, closing: true, seq }), dismissMs),
      setTimeout(clearError, dismissMs + fadeMs),
    ];
    return () => timers.forEach(clearTimeout);
  }, [error, seq, dismissMs, fadeMs, clearError]);

  return { ...snapshot, showError, clearError };
}
