import { memo, useEffect, useRef, useState } from 'react';
import { useDrawn } from '../../ui/copied-parts.ts';
import { TaskTurn, type TaskTurnProps } from '../turn/task-turn.tsx';
import type { OnceVisible } from './once-visible.ts';
import { TurnHeights } from './turn-heights.ts';
import { headingOf } from './undrawn-question.ts';
import styles from './turn-list.module.css';

const heights = new TurnHeights();

interface LazyTurnProps extends TaskTurnProps {
  visibility: OnceVisible;
  /** Renders the turn immediately, even off screen. */
  forceMount: boolean;
}

/** Renders a turn once it nears the viewport, and keeps it mounted. */
export const LazyTurn = memo(function LazyTurn({ visibility, forceMount, ...props }: LazyTurnProps) {
  const { id } = props.turn;
  const section = useRef<HTMLElement>(null);
  const [isMounted, setMounted] = useState(forceMount);
  if (forceMount && !isMounted) setMounted(true);
  const isDrawn = useDrawn(isMounted, section);

  useEffect(() => {
    const element = section.current!;
    if (!isMounted) return visibility.observe(element, () => setMounted(true));
    const observer = new ResizeObserver(([entry]) => heights.remember(id, entry!.contentBoxSize[0]!.blockSize));
    observer.observe(element);
    return () => observer.disconnect();
  }, [id, isMounted, visibility]);

  return (
    <section
      ref={section}
      className={styles.turn}
      style={{ containIntrinsicHeight: `auto ${heights.estimate(id)}px` }}
      data-drawn={isDrawn}
      data-testid={`chat-turn-${id}`}
      {...(!isDrawn && headingOf(props.turn.user?.blocks ?? []))}
    >
      {isDrawn && <TaskTurn {...props} />}
    </section>
  );
});
