/*
 * Shows a title and a hint as a status message in place of a preview, with a badge and a button
 * only where they are given.
 */
import type { ReactNode } from 'react';
import { Button } from '../ui/button.tsx';
import styles from './preview-placeholder.module.css';

interface PreviewPlaceholderProps {
  badge?: ReactNode;
  title: string;
  hint: string;
  action?: { label: string; run(): void };
}

export function PreviewPlaceholder({ badge, title, hint, action }: PreviewPlaceholderProps) {
  return (
    <div className={styles.placeholder} role="status">
      {badge && <span className={styles.badge}>{badge}</span>}
      <p className={styles.title}>{title}</p>
      <p className={styles.hint}>{hint}</p>
      {action && <Button onClick={action.run}>{action.label}</Button>}
    </div>
  );
}
