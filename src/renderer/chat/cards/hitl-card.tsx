import { CircleAlert, type LucideIcon } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useId, useLayoutEffect, useRef } from 'react';
import { visibleText } from '#shared/lib/visible-text';
import { focusComposer } from '../../composer/editing-surface.tsx';
import { ClampedTitle } from './clamped-title.tsx';
import styles from './hitl-card.module.css';

interface HitlCardProps {
  icon?: LucideIcon;
  title: string;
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
  pager,
  isNumbered,
  dock,
  testId,
  children,
}: HitlCardProps) {
  const titleId = useId();
  const section = useRef<HTMLElement>(null);

  useLayoutEffect(() => {
    const card = section.current!;
    return () => {
      if (card.contains(document.activeElement)) focusComposer();
    };
  }, []);

  return (
    <section
      ref={section}
      className={styles.card}
      aria-labelledby={titleId}
      tabIndex={0}
      onKeyDown={chooseByKey}
      data-dock={dock}
      data-testid={testId}
    >
      <header className={styles.head}>
        <Icon />
        <ClampedTitle id={titleId} text={visibleText(title)} />
        {pager}
      </header>
      {children}
      {isNumbered && (
        <p className={styles.keys}>
          <span>
            点击卡片标题<span>，或用 Shift+Tab 移入卡片</span>后，
          </span>
          可按数字键选择
        </p>
      )}
    </section>
  );
}

/** Number keys choose an option, Enter confirms what is chosen, and arrow keys move the focus between options. */
function chooseByKey(event: KeyboardEvent<HTMLElement>): void {
  if (event.target instanceof HTMLTextAreaElement || event.ctrlKey || event.altKey || event.metaKey) return;
  // A key that is held down would also answer the next card.
  if (event.repeat && /^(?:[1-9]|Enter)$/.test(event.key)) return event.preventDefault();
  const options = [...event.currentTarget.querySelectorAll<HTMLButtonElement>('[data-hitl-option]')];
  // In a text block, the arrow keys scroll instead.
  const step = event.target instanceof HTMLPreElement ? undefined : { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (step) {
    const focused = options.findIndex((option) => option === document.activeElement);
    const next = focused < 0 && step < 0 ? options.length - 1 : focused + step;
    options.at(next % options.length)?.focus();
  } else if (/^[1-9]$/.test(event.key)) {
    options[Number(event.key) - 1]?.click();
  } else if (event.key === 'Enter' && event.target === event.currentTarget) {
    event.currentTarget.querySelector('form')?.requestSubmit();
  } else {
    return;
  }
  event.preventDefault();
}
