import type { ReactNode } from 'react';
import { Button } from '../ui/button.tsx';
import styles from './preview-placeholder.module.css';

interface PreviewPlaceholderProps {
  badge?: ReactNode;
  title: string;
  hint: string;
  /** Opens the file in another application. Without it there is no button. */
  onOpenOutside?(): void;
}

export function PreviewPlaceholder({ badge, title, hint, onOpenOutside }: PreviewPlaceholderProps) {
  return (
    <div className={styles.placeholder} role="status">
      {badge && <span className={styles.badge}>{badge}</span>}
      <p className={styles.title}>{title}</p>
      <p className={styles.hint}>{hint}</p>
      {onOpenOutside && <Button onClick={onOpenOutside}>用其他应用打开</Button>}
    </div>
  );
}
