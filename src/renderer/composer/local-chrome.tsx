import type { ReactNode } from 'react';
import styles from './local-chrome.module.css';

/** Holds the controls that only a local task has, and slides shut in the cloud. */
export function LocalChrome({ show, children }: { show: boolean; children: ReactNode }) {
  return (
    <div className={styles.chrome} inert={!show} data-testid="composer-local-controls">
      {children}
    </div>
  );
}
