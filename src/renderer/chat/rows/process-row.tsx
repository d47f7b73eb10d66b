import { ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import styles from './process-row.module.css';

interface ProcessRowProps {
  icon: ReactNode;
  label: string;
  /** What a screen reader says of it, when that is more than the label. */
  name?: string;
  title?: string;
  /** Stands behind the label, as long as the row is closed or open. */
  note?: ReactNode;
  canOpen: boolean;
  isLive: boolean;
  testId: string;
  /** Drawn when the row is open. */
  children(): ReactNode;
}

/** One line about something the agent did; a click opens the rest. */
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
