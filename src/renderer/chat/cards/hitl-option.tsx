import { Check, ChevronRight } from 'lucide-react';
import { visibleText } from '#shared/lib/visible-text';
import styles from './hitl-card.module.css';

interface HitlOptionProps {
  /** 1-based. */
  index: number;
  label: string;
  description?: string;
  /** Set only for multi-select questions. */
  isChecked?: boolean;
  isSelected?: boolean;
  /** Replaces the tooltips of the label and the description. */
  title?: string;
  isExpertChoice?: boolean;
  testId?: string;
  disabled: boolean;
  onChoose(): void;
}

export function HitlOption(props: HitlOptionProps) {
  const { index, isChecked, isSelected, title, isExpertChoice, testId, disabled, onChoose } = props;
  const label = visibleText(props.label);
  const description = visibleText(props.description ?? '');
  const isMultiple = isChecked !== undefined;
  return (
    <button
      type="button"
      className={`${styles.option}${isSelected ? ' hitl-option-selected' : ''}`}
      title={title}
      data-testid={testId}
      data-expert={isExpertChoice}
      data-hitl-option
      data-once
      aria-pressed={isChecked ?? isSelected}
      // Unlike `disabled`, this keeps the focus while the choice is submitted.
      aria-disabled={disabled}
      // Don't take the focus from where the user is typing.
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => !disabled && onChoose()}
    >
      {!isMultiple && <span className={styles.index}>{index}</span>}
      <span className={styles.label} title={title ?? label}>
        {label}
      </span>
      {description && (
        <span className={styles.description} title={title ?? description}>
          {description}
        </span>
      )}
      {isMultiple ? (
        <span className={styles.box}>{isChecked && <Check />}</span>
      ) : (
        <ChevronRight className={`${styles.go} hitl-option-chevron`} />
      )}
    </button>
  );
}
