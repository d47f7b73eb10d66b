import { type Key, type ReactNode, useLayoutEffect, useRef } from 'react';
import { useRowFocus } from './use-row-focus.ts';
import { useVisibleRows } from './use-visible-rows.ts';
import styles from './card-grid.module.css';

const GAP = 12;
const MIN_CARD_WIDTH = 260;
const selectorOf = (index: number) => `[aria-posinset="${index + 1}"]`;

interface CardGridProps<Item> {
  label: string;
  items: readonly Item[];
  keyOf(item: Item): Key;
  cardHeight?: number;
  maxColumns?: number;
  children(item: Item, index: number): ReactNode;
}

/** Cards of one height inside a `PageFrame`. Only those near the view are drawn. */
export function CardGrid<Item>({
  label,
  items,
  keyOf,
  cardHeight = 140,
  maxColumns = Infinity,
  children,
}: CardGridProps<Item>) {
  const pitch = cardHeight + GAP;
  const { ref, first, end, width } = useVisibleRows(pitch);
  const focusHandlers = useRowFocus(items, keyOf, selectorOf);
  const columns = Math.max(1, Math.min(maxColumns, Math.floor((width + GAP) / (MIN_CARD_WIDTH + GAP))));
  const rows = Math.ceil(items.length / columns);
  const start = first * columns;
  const style = {
    height: Math.max(0, rows * pitch - GAP),
    paddingTop: first < rows ? first * pitch : 0,
    gap: GAP,
    gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
    gridAutoRows: cardHeight,
  };
  return (
    <ul ref={ref} className={styles.grid} style={style} aria-label={label}>
      {items.slice(start, end * columns).map((item, index) => (
        <li
          key={keyOf(item)}
          aria-setsize={items.length}
          aria-posinset={start + index + 1}
          {...focusHandlers(start + index)}
        >
          {children(item, start + index)}
        </li>
      ))}
    </ul>
  );
}

interface CardProps {
  icon: ReactNode;
  title: string;
  /** Controls beside the title. */
  actions?: ReactNode;
  description: ReactNode;
  footer?: ReactNode;
  /** Called for a click anywhere but on another control. */
  onOpen(): void;
  /** The tooltip of the card. Its title has its own. */
  openHint?: string;
  /** For an item that is switched off. */
  dimmed?: boolean;
  testId?: string;
}

export function Card({ icon, title, actions, description, footer, onOpen, openHint, dimmed, testId }: CardProps) {
  const card = useRef<HTMLDivElement>(null);
  const hasFocus = useRef(false);

  // A button that is gone after its click, such as the one that connects, would take the focus with it.
  useLayoutEffect(() => {
    if (!hasFocus.current || document.activeElement !== document.body) return;
    card.current!.querySelector('button')!.focus({ preventScroll: true });
  });

  return (
    <div
      ref={card}
      className={styles.card}
      data-testid={testId}
      data-dimmed={dimmed || undefined}
      // React also reports the focus of the card's menu here, which returns it by itself.
      onFocus={({ currentTarget, target }) => (hasFocus.current = currentTarget.contains(target))}
      onBlur={() => (hasFocus.current = false)}
    >
      <div className={styles.head}>
        {icon}
        <button type="button" className={styles.open} title={openHint ?? title} onClick={onOpen}>
          <span title={title}>{title}</span>
        </button>
        <div className={styles.actions}>{actions}</div>
      </div>
      <div className={styles.description}>{description}</div>
      <div className={styles.footer}>
        {typeof footer === 'string' ? <span className={styles.note}>{footer}</span> : footer}
      </div>
    </div>
  );
}
