import type { ReactNode } from 'react';
import styles from './local-chrome.module.css';

interface LocalChromeProps {
  show: boolean;
  /** Whether it keeps its width when there is little room. */
  isFixed: boolean;
  children: ReactNode;
}

/** Holds the controls that only a local task has, and slides shut in the cloud. */
export function LocalChrome({ show, isFixed, children }: LocalChromeProps) {
  return (
    <div className={styles.chrome} inert={!show} data-fixed={isFixed} data-testid="composer-local-controls">
      {children}
    </div>
  );
}
