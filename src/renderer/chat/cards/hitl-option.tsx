import { Check, ChevronRight } from 'lucide-react';
import styles from './hitl-card.module.css';

interface HitlOptionProps {
  /** Counts from 1. */
  index: number;
  label: string;
  description?: string;
  /** Of a question with several answers: whether this is one of them. */
  isChecked?: boolean;
  isSelected?: boolean;
  disabled: boolean;
  onChoose(): void;
}

export function HitlOption({ index, label, description, isChecked, isSelected, disabled, onChoose }: HitlOptionProps) {
  const isMultiple = isChecked !== undefined;
  return (
    <button
      type="button"
      className={styles.option}
      data-hitl-option
      aria-pressed={isChecked ?? isSelected}
      // It keeps the keyboard while its choice is on the way.
      aria-disabled={disabled}
      // The keyboard stays where the user was typing.
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => !disabled && onChoose()}
    >
      <span className={styles.index}>{index}</span>
      <span className={styles.label} title={label}>
        {label}
      </span>
      {description && (
        <span className={styles.description} title={description}>
          {description}
        </span>
      )}
      {isMultiple ? (
        <span className={styles.box}>{isChecked && <Check />}</span>
      ) : (
        <ChevronRight className={styles.go} />
      )}
    </button>
  );
}
