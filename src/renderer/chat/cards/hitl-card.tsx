import { CircleAlert, type LucideIcon } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useId, useLayoutEffect, useRef } from 'react';
import { visibleText } from '#shared/lib/visible-text';
import { focusComposer } from '../../composer/editing-surface.tsx';
import { FoldedText } from '../../ui/folded-text.tsx';
import { ClampedTitle } from './clamped-title.tsx';
import styles from './hitl-card.module.css';

interface HitlCardProps {
  icon?: LucideIcon;
  title: string;
  /** What the decision is about, such as a file. */
  target?: string;
  /** What the user has to know before they decide. */
  details?: ReactNode;
  /** Position indicator, when the card is one of several. */
  pager?: ReactNode;
  /** Whether the options have numbers, which are their keys. */
  isNumbered: boolean;
  /** Styles the card to stand above the composer. */
  dock?: boolean;
  testId: string;
  children: ReactNode;
}

/** Shared frame of the cards in which the agent waits for the user's decision. */
export function HitlCard({
  icon: Icon = CircleAlert,
  title,
  target = '',
  details,
  pager,
  isNumbered,
  dock,
  testId,
  children,
}: HitlCardProps) {
  const id = useId();
  const section = useRef<HTMLElement>(null);
  /** The number keys that have moved the focus. They may be the beginning of a message. */
  const digits = useRef('');

  useLayoutEffect(() => {
    const card = section.current!;
    return () => {
      if (card.contains(document.activeElement)) focusComposer();
    };
  }, []);

  /**
   * Number keys and arrow keys move the focus between options, and Enter or the space bar chooses. Other characters belong
   * to a text that the user has begun without clicking its field.
   */
  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const { key, target, currentTarget: card } = event;
    if (target instanceof HTMLTextAreaElement || event.ctrlKey || event.altKey || event.metaKey) return;
    // A key that is held down would also answer the next card.
    if (event.repeat && /^(?:[1-9]|Enter)$/.test(key)) return event.preventDefault();
    const options = [...card.querySelectorAll<HTMLButtonElement>('[data-hitl-option]')];
    // In a text block, the arrow keys scroll instead.
    const step = target instanceof HTMLPreElement ? undefined : { ArrowDown: 1, ArrowUp: -1 }[key];
    const numbered = /^[1-9]$/.test(key) && options[Number(key) - 1];
    if (step) {
      const focused = options.findIndex((option) => option === document.activeElement);
      const next = focused < 0 && step < 0 ? options.length - 1 : focused + step;
      options.at(next % options.length)?.focus();
    } else if (numbered) {
      const typed = digits.current + key;
      numbered.focus();
      digits.current = typed;
    } else if (key === 'Enter' && target === card) {
      card.querySelector('form')?.requestSubmit();
    } else {
      // The number was meant for the option.
      if (key === ' ' || key === 'Enter') digits.current = '';
      else if (key.length === 1) writeOn(card, digits.current);
      return;
    }
    event.preventDefault();
  }

  return (
    <section
      ref={section}
      className={styles.card}
      aria-labelledby={`${id}-title`}
      aria-describedby={`${id}-target ${id}-details`}
      tabIndex={0}
      onFocus={() => (digits.current = '')}
      onKeyDown={onKeyDown}
      data-dock={dock}
      data-own-keys
      data-testid={testId}
    >
      <header className={styles.head}>
        <Icon />
        <ClampedTitle id={`${id}-title`} text={visibleText(title)} />
        {pager}
      </header>
      <div className={styles.subject}>
        {target && (
          <p id={`${id}-target`} className={styles.target}>
            <FoldedText key={target} text={visibleText(target)} />
          </p>
        )}
        <div id={`${id}-details`}>{details}</div>
      </div>
      <div className={styles.answers}>
        {children}
        {isNumbered && (
          <p className={styles.keys}>
            <span>
              点击卡片标题<span>，或用 Shift+Tab 移入卡片</span>后，
            </span>
            可按数字键移到选项，再按 Enter 选择
          </p>
        )}
      </div>
    </section>
  );
}

/** Puts the text into the card's own field or else the composer, where the character of the current key follows it. */
function writeOn(card: HTMLElement, text: string): void {
  const field = card.querySelector<HTMLElement>('textarea:enabled');
  if (field) field.focus();
  else focusComposer();
  if (text) document.execCommand('insertText', false, text);
}
