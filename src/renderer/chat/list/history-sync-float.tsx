import { useEffect, useRef, useState } from 'react';
import { Spinner } from '../../ui/spinner.tsx';
import styles from './turn-list.module.css';

/** A faster sync shows nothing. */
const HISTORY_SYNC_FLOAT_DELAY_MS = 400;
/** Long enough to be read. */
const HISTORY_SYNC_FLOAT_MIN_MS = 800;
const HISTORY_SYNC_FLOAT_FADE_MS = 240;

/** Tells that the shown messages may not be the latest. Mount it once per conversation. */
export function CloudHistorySyncFloat({ syncing }: { syncing: boolean }) {
  const [phase, setPhase] = useState<'hidden' | 'in' | 'out'>('hidden');
  const shownAt = useRef(0);

  useEffect(() => {
    if (syncing ? phase === 'in' : phase === 'hidden') return;
    const show = () => {
      shownAt.current = performance.now();
      setPhase('in');
    };
    let timer: ReturnType<typeof setTimeout>;
    if (phase === 'out') timer = setTimeout(setPhase, HISTORY_SYNC_FLOAT_FADE_MS, 'hidden');
    else if (syncing) timer = setTimeout(show, HISTORY_SYNC_FLOAT_DELAY_MS);
    else timer = setTimeout(setPhase, shownAt.current + HISTORY_SYNC_FLOAT_MIN_MS - performance.now(), 'out');
    return () => clearTimeout(timer);
  }, [syncing, phase]);

  if (phase === 'hidden') return null;
  return (
    <div className={styles.older} role="status" data-phase={phase} data-testid="chat-history-sync">
      <Spinner /> 正在同步会话记录
    </div>
  );
}
