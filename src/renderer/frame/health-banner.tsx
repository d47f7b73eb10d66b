import { useEffect, useState } from 'react';
import type { RuntimeHealth } from '#shared/agent/runtime';
import { errorMessage } from '#shared/lib/errors';
import { zarn } from '../bridge/zarn.ts';
import { newTaskEnvironment } from '../store/environment.ts';
import { showToast, useAppStore, useHealthStore } from '../store/index.ts';
import { useAnnouncement } from '../ui/announce.ts';
import {
  failureText,
  isRepairable,
  isStartingUp,
  isUnanswered,
  spokenStartupText,
  startupText,
} from './health-texts.ts';
import styles from './health-banner.module.css';

/** Shows why the agent of the chosen environment is not ready. */
export function HealthBanner() {
  const isCloudPending = useAppStore((state) => newTaskEnvironment(state) === '云端' && !state.cloudState?.ready);
  return isCloudPending ? <CloudBanner /> : <LocalBanner />;
}

function CloudBanner() {
  return (
    <div className={styles.strip} data-open data-undetermined>
      <div className={styles.clip}>
        <div className={`${styles.banner} ${styles.waiting}`} role="status" data-testid="health-banner">
          <i className={styles.dot} />
          <span className={styles.text}>云端连接中…</span>
        </div>
      </div>
    </div>
  );
}

function LocalBanner() {
  const health = useHealthStore((state) => state.health);
  // Tasks in the cloud don't need the local agent.
  const isInCloud = useAppStore((state) => newTaskEnvironment(state) === '云端');
  const isRunning = isInCloud || health?.phase === 'running';
  // Keep the last text during the closing animation.
  const [shown, setShown] = useState(isRunning ? undefined : health);
  if (!isRunning && shown !== health) setShown(health);

  const isStarting = !shown || isStartingUp(shown.phase);
  return (
    <div className={styles.strip} data-open={!isRunning} data-undetermined={!shown || shown.phase === 'unknown'}>
      <div className={styles.clip}>
        {isStarting ? <StartupBanner health={shown} isTicking={!isRunning} /> : <FailureBanner health={shown} />}
      </div>
    </div>
  );
}

function StartupBanner({ health, isTicking }: { health: RuntimeHealth | undefined; isTicking: boolean }) {
  const [mountedAt] = useState(Date.now);
  const [now, setNow] = useState(mountedAt);

  useEffect(() => {
    if (!isTicking) return;
    const clock = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(clock);
  }, [isTicking]);

  const startedAt = health?.startupStartedAt ?? health?.checkedAt ?? mountedAt;
  const waitedSeconds = Math.max(0, Math.floor((now - startedAt) / 1000));
  const isStuck = health !== undefined && isUnanswered(health.phase, waitedSeconds);
  const isKnown = health !== undefined && health.phase !== 'unknown';
  useAnnouncement(isTicking && isKnown && !isStuck && spokenStartupText(health.phase, waitedSeconds, health.framework));
  if (isStuck) {
    return <FailureBanner health={{ ...health, phase: 'error', error: '助手没有响应' }} />;
  }
  return (
    <div className={`${styles.banner} ${styles.waiting}`} data-testid="health-banner">
      <i className={styles.dot} />
      <span className={styles.text}>{startupText(health?.phase ?? 'unknown', waitedSeconds, health?.framework)}</span>
    </div>
  );
}

function FailureBanner({ health }: { health: RuntimeHealth }) {
  const [isRepairing, setRepairing] = useState(false);
  const [progress, setProgress] = useState('');

  /** The next health update reports a success. After a failure, the banner may look as it did before. */
  async function repair() {
    setRepairing(true);
    const stopListening = zarn.setup.onProgress(({ message, percent }) => setProgress(` — ${message} (${percent}%)`));
    await zarn.setup.repair().catch((error) => showToast(`修复未成功：${errorMessage(error)}`, 5000));
    stopListening();
    setRepairing(false);
    setProgress('');
  }

  return (
    <div className={`${styles.banner} ${styles.failure}`} role="alert" data-testid="health-banner">
      <i className={styles.dot} />
      <span className={styles.text}>
        {failureText(health)}
        {progress}
      </span>
      {!isRepairing && isRepairable(health) && (
        <button type="button" className={styles.repair} onClick={() => void repair()}>
          一键修复
        </button>
      )}
    </div>
  );
}
