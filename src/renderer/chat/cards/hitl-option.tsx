import { Check, ChevronRight } from 'lucide-react';
import styles from './hitl-card.module.css';

interface HitlOptionProps {
  /** 1-based. */
  index: number;
  label: string;
  description?: string;
  /** Set only for multi-select questions. */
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
      // Unlike `disabled`, this keeps the focus while the choice is submitted.
      aria-disabled={disabled}
      // Don't take the focus from where the user is typing.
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
