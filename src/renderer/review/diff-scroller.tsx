import { type PointerEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { pageZoom } from '../ui/page-zoom.ts';
import styles from './diff-scroller.module.css';

const MIN_TRACK_PX = 40;
const MIN_THUMB_PX = 28;

const metricsOf = (area: HTMLElement) => ({
  height: area.scrollHeight,
  client: area.clientHeight,
  top: area.scrollTop,
});

/** A scroll area whose bar lies over the content, so that the two halves of a diff keep the same width. */
export function DiffScroller({ children }: { children: ReactNode }) {
  const areaRef = useRef<HTMLDivElement>(null);
  const drag = useRef<{ y: number; top: number }>(undefined);
  const [{ height, client, top }, setMetrics] = useState({ height: 0, client: 0, top: 0 });

  useEffect(() => {
    const area = areaRef.current!;
    const observer = new ResizeObserver(() => setMetrics(metricsOf(area)));
    observer.observe(area);
    observer.observe(area.firstElementChild!);
    return () => observer.disconnect();
  }, []);

  /** A selection stays on the side where it began. Otherwise both versions of each line would be copied. */
  function keepSide({ target, currentTarget }: PointerEvent<HTMLElement>): void {
    const half = (target as Element).closest('[data-tone]');
    currentTarget.dataset.side = half ? (half.nextElementSibling ? 'old' : 'new') : '';
  }

  const track = Math.max(MIN_TRACK_PX, client);
  const thumb = Math.max(MIN_THUMB_PX, (client / Math.max(1, height)) * track);
  const travel = Math.max(1, track - thumb);

  function jump(event: PointerEvent): void {
    const pressed = (event.clientY - event.currentTarget.getBoundingClientRect().top) / pageZoom();
    areaRef.current!.scrollTop = (pressed / track) * height - client / 2;
  }

  function startDrag(event: PointerEvent): void {
    event.stopPropagation();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { y: event.clientY, top };
  }

  function continueDrag(event: PointerEvent): void {
    if (!drag.current) return;
    const moved = (event.clientY - drag.current.y) / pageZoom();
    areaRef.current!.scrollTop = drag.current.top + (moved / travel) * (height - client);
  }

  return (
    <div className={styles.frame}>
      <div
        ref={areaRef}
        className={styles.area}
        role="region"
        aria-label="文件差异"
        tabIndex={0}
        data-reading
        onPointerDown={keepSide}
        onScroll={({ currentTarget }) => setMetrics(metricsOf(currentTarget))}
      >
        <div>{children}</div>
      </div>
      {height > client + 1 && (
        <div className={styles.track} style={{ height: track }} onPointerDown={jump}>
          <div
            className={styles.thumb}
            style={{ height: thumb, top: Math.min(travel, (top / Math.max(1, height)) * track) }}
            onPointerDown={startDrag}
            onPointerMove={continueDrag}
            onLostPointerCapture={() => (drag.current = undefined)}
          />
        </div>
      )}
    </div>
  );
}
