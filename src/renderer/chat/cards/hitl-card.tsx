import { CircleAlert, type LucideIcon } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useId, useLayoutEffect, useRef } from 'react';
import { focusComposer } from '../../composer/editing-surface.tsx';
import styles from './hitl-card.module.css';

interface HitlCardProps {
  icon?: LucideIcon;
  title: string;
  /** Which of several this one is. */
  pager?: ReactNode;
  testId: string;
  children: ReactNode;
}

/** The frame of everything that the agent waits for the user to decide. */
export function HitlCard({ icon: Icon = CircleAlert, title, pager, testId, children }: HitlCardProps) {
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
      data-testid={testId}
    >
      <header className={styles.head}>
        <Icon />
        <h4 id={titleId} className={styles.title} title={title}>
          {title}
        </h4>
        {pager}
      </header>
      {children}
    </section>
  );
}

/** A number chooses the option that bears it, the arrows go from one to the next. */
function chooseByKey(event: KeyboardEvent<HTMLElement>): void {
  if (event.target instanceof HTMLInputElement || event.ctrlKey || event.altKey || event.metaKey) return;
  const options = [...event.currentTarget.querySelectorAll<HTMLButtonElement>('[data-hitl-option]')];
  // Where there is text to read, they scroll it.
  const step = event.target instanceof HTMLPreElement ? undefined : { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (step) {
    const focused = options.findIndex((option) => option === document.activeElement);
    const next = focused < 0 && step < 0 ? options.length - 1 : focused + step;
    options.at(next % options.length)?.focus();
  } else if (/^[1-9]$/.test(event.key)) {
    options[Number(event.key) - 1]?.click();
  } else {
    return;
  }
  event.preventDefault();
}
