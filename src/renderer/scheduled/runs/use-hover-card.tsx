import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { CronRun } from '#shared/cron/cron';
import { Overlay } from '../../ui/overlay.tsx';
import { pageZoom } from '../../ui/page-zoom.ts';
import { RunSummary } from './run-summary.tsx';
import styles from './runs.module.css';

const HOVER_DELAY_MS = 220;
const LEAVE_DISMISS_MS = 200;
const CARD_WIDTH = 420;
const CARD_MAX_HEIGHT = 460;
const MARGIN = 12;
const GAP = 10;

/** The card that shows a run's whole summary while the pointer or the focus rests on its row. */
export function useCronRunHoverCard() {
  const [shown, setShown] = useState<{ run: CronRun; anchor: HTMLElement }>();
  const timer = useRef<number>(undefined);
  const element = useRef<HTMLDivElement>(null);

  const cancel = useCallback(() => clearTimeout(timer.current), []);
  const hide = useCallback(() => {
    cancel();
    setShown(undefined);
  }, [cancel]);
  const show = useCallback(
    (run: CronRun, anchor: HTMLElement) => {
      cancel();
      timer.current = window.setTimeout(() => setShown({ run, anchor }), HOVER_DELAY_MS);
    },
    [cancel],
  );
  /** Leaves the pointer time to reach the card. */
  const hideSoon = useCallback(() => {
    cancel();
    timer.current = window.setTimeout(hide, LEAVE_DISMISS_MS);
  }, [cancel, hide]);

  useEffect(() => cancel, [cancel]);
  useLayoutEffect(() => {
    const card = element.current;
    if (!shown || !card) return undefined;
    const listening = new AbortController();
    const options = { signal: listening.signal, capture: true };
    const follow = () => place(card, shown.anchor);
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      hide();
    };
    follow();
    window.addEventListener('scroll', follow, options);
    window.addEventListener('resize', follow, options);
    window.addEventListener('mousedown', ({ target }) => !card.contains(target as Node) && hide(), options);
    window.addEventListener('keydown', onKey, options);
    return () => listening.abort();
  }, [shown, hide]);

  const card = shown && (
    <Overlay label="提示">
      <div
        ref={element}
        className={styles.hoverCard}
        style={{ maxHeight: CARD_MAX_HEIGHT }}
        role="tooltip"
        data-theme="light"
        onMouseEnter={cancel}
        onMouseLeave={hideSoon}
        onFocus={cancel}
      >
        <RunSummary key={shown.run.id} run={shown.run} />
      </div>
    </Overlay>
  );
  return { show, hide, hideSoon, card };
}

/** Puts the card to the right of its anchor, or else to the left, and always inside the window. */
function place(card: HTMLElement, anchor: HTMLElement): void {
  if (!anchor.isConnected) return;
  const zoom = pageZoom();
  const box = anchor.getBoundingClientRect();
  const [right, bottom] = [window.innerWidth / zoom - MARGIN, window.innerHeight / zoom - MARGIN];
  const width = Math.min(CARD_WIDTH, right - MARGIN);
  card.style.width = `${width}px`;
  const [after, before] = [box.right / zoom + GAP, box.left / zoom - GAP - width];
  let left = after;
  if (after + width > right) left = before >= MARGIN ? before : Math.max(MARGIN, right - width);
  card.style.left = `${left}px`;
  card.style.top = `${Math.max(MARGIN, Math.min(box.top / zoom, bottom - card.offsetHeight))}px`;
}
