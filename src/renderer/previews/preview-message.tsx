import type { ReactNode } from 'react';
import styles from './preview-message.module.css';

/** One line of text in the middle of the preview area. */
export function PreviewMessage({ danger = false, children }: { danger?: boolean; children: ReactNode }) {
  return (
    <div className={`${styles.message} ${danger ? styles.danger : ''}`} role={danger ? 'alert' : undefined}>
      {children}
    </div>
  );
}
