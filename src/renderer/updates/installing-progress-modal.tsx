import { useEffect, useState } from 'react';
import { MessageModal } from '../ui/message-modal.tsx';
import { installProgress } from './update-progress.ts';
import styles from './installing-progress-modal.module.css';

/** Stays open until the installer ends the application, fails to start or is cancelled. */
export function InstallingProgressModal({ version }: { version?: string }) {
  const [percent, setPercent] = useState(() => installProgress(0));

  useEffect(() => {
    const openedAt = Date.now();
    const timer = setInterval(() => setPercent(installProgress(Date.now() - openedAt)), 120);
    return () => clearInterval(timer);
  }, []);

  return (
    <MessageModal title={['正在安装更新', version].filter(Boolean).join(' ')}>
      请勿关闭窗口，完成后会自动重新打开
      <div className={styles.progress}>
        <progress max={100} value={percent} aria-label="安装进度" />
        {percent}%
      </div>
    </MessageModal>
  );
}
