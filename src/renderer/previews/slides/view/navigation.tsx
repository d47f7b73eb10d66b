import { ChevronLeft, ChevronRight } from 'lucide-react';
import type { KeyboardEvent, MouseEvent } from 'react';
import { IconButton } from '../../../ui/icon-button.tsx';

export interface SlideNavigation {
  /** Counts from 1. */
  current: number;
  count: number;
  /** Absent if there is no such slide. */
  first?: number;
  previous?: number;
  next?: number;
  last?: number;
  goTo(number: number | undefined): void;
}

/** The user only comes to a skipped slide by its thumbnail or a link. */
export function slideNavigation(
  wanted: number,
  count: number,
  set: (number: number) => void,
  isSkipped: (pageIndex: number) => boolean = () => false,
): SlideNavigation {
  const current = Math.max(1, Math.min(count, wanted));
  function find(from: number, step: 1 | -1): number | undefined {
    for (let number = from; number >= 1 && number <= count; number += step) if (!isSkipped(number - 1)) return number;
    return undefined;
  }
  return {
    current,
    count,
    first: find(1, 1),
    previous: find(current - 1, -1),
    next: find(current + 1, 1),
    last: find(count, -1),
    goTo: (number) => number && set(number),
  };
}

/** Returns whether the key was handled. */
export function navigateByKey(event: KeyboardEvent, navigation: SlideNavigation): boolean {
  // Space presses a focused button.
  if (event.key === ' ' && event.target instanceof HTMLButtonElement) return false;
  const { first, previous, next, last } = navigation;
  let target: number | undefined;
  if (['ArrowLeft', 'ArrowUp', 'PageUp'].includes(event.key)) target = previous;
  else if (['ArrowRight', 'ArrowDown', 'PageDown', ' '].includes(event.key)) target = event.shiftKey ? previous : next;
  else if (event.key === 'Home') target = first;
  else if (event.key === 'End') target = last;
  else return false;
  event.preventDefault();
  navigation.goTo(target);
  return true;
}

/** A click on a video or a sound plays it, but must not take the show's keys. */
export const isOnPlayer = ({ target }: Pick<MouseEvent, 'target'>) => !!(target as Element).closest('video, audio');

/** For the mouse-down on a group of buttons. A focused button that becomes disabled would swallow the keys. */
export function keepFocusOnHost(event: MouseEvent): void {
  event.preventDefault();
  event.currentTarget.closest<HTMLElement>('[tabindex]')?.focus();
}

export function SlidePager({ current, count, previous, next, goTo }: SlideNavigation) {
  return (
    <>
      <IconButton icon={ChevronLeft} label="上一页" disabled={!previous} onClick={() => goTo(previous)} />
      <span className="zarn-pptx-counter" role="status">
        {current} / {count}
      </span>
      <IconButton icon={ChevronRight} label="下一页" disabled={!next} onClick={() => goTo(next)} />
    </>
  );
}
