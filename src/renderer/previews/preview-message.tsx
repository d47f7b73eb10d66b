import type { ReactNode } from 'react';
import styles from './preview-message.module.css';

interface PreviewMessageProps {
  danger?: boolean;
  /** A second, smaller line. */
  hint?: string;
  children: ReactNode;
}

/** A short text in the middle of the preview area. */
export function PreviewMessage({ danger = false, hint, children }: PreviewMessageProps) {
  return (
    <div className={`${styles.message} ${danger ? styles.danger : ''}`} role={danger ? 'alert' : undefined}>
      {children}
      {hint && <small>{hint}</small>}
    </div>
  );
}
