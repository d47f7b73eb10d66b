/*
 * Draws a pill with a count and a label, plus a clear button when onClear is given. It keeps no
 * state: the parent owns confirming and handles both clicks of the clearing in onClear, while this
 * view only swaps the texts and the icon.
 */
import { Check, MousePointerClick, X } from 'lucide-react';
import styles from './web-element-chip.module.css';

interface WebElementChipViewProps {
  count: number;
  title?: string;
  label?: string;
  testId?: string;
  /** The next click on the clear button removes the elements. */
  confirming?: boolean;
  onClick?(): void;
  onClear?(): void;
}

export function WebElementChipView(props: WebElementChipViewProps) {
  const { count, title, label = '网页元素', testId, confirming = false, onClick, onClear } = props;
  // Without onClick the body is a plain span, so it takes no keyboard focus, and the type
  // attribute is left out with it.
  const Body = onClick ? 'button' : 'span';
  return (
    <span className={styles.chip} title={title} data-testid={testId} data-confirming={confirming || undefined}>
      <Body className={styles.body} type={onClick && 'button'} onClick={onClick}>
        <MousePointerClick />
        <b>{count}</b>
        <span className={styles.label}>{confirming ? '确认清空？' : label}</span>
      </Body>
      {onClear && (
        <button
          type="button"
          className={styles.body}
          title={confirming ? `再次点击清空全部 ${count} 个元素` : '清空全部已选元素'}
          aria-label={confirming ? `确认清空全部 ${count} 个元素` : '清空全部已选元素'}
          data-testid="chat-input-web-element-clear"
          onClick={onClear}
        >
          {confirming ? <Check /> : <X />}
        </button>
      )}
    </span>
  );
}
