import { ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import styles from './process-row.module.css';

interface ProcessRowProps {
  icon: ReactNode;
  label: string;
  /** Accessible name. Defaults to the label. */
  name?: string;
  title?: string;
  /** Shown after the label, whether the row is expanded or not. */
  note?: ReactNode;
  canOpen: boolean;
  isLive: boolean;
  testId: string;
  /** Rendered only when the row is expanded. */
  children(): ReactNode;
}

/** A one-line summary of an agent step that expands on click. */
export function ProcessRow({ icon, label, name, title, note, canOpen, isLive, testId, children }: ProcessRowProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div className={styles.row} data-live={isLive} data-testid={testId}>
      <button
        type="button"
        className={styles.toggle}
        aria-label={name ?? label}
        aria-expanded={canOpen ? isOpen : undefined}
        title={title}
        onClick={() => canOpen && setOpen(!isOpen)}
      >
        {icon}
        <span className={styles.label}>{label}</span>
        {note}
        {canOpen && <ChevronRight className={styles.chevron} />}
      </button>
      {isOpen && <div className={styles.body}>{children()}</div>}
    </div>
  );
}
