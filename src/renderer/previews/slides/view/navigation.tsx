import { ChevronLeft, ChevronRight } from 'lucide-react';
import type { KeyboardEvent, MouseEvent } from 'react';
import { IconButton } from '../../../ui/icon-button.tsx';

export interface SlideNavigation {
  /** Counts from 1. */
  current: number;
  count: number;
  goTo(number: number): void;
}

export function slideNavigation(wanted: number, count: number, set: (number: number) => void): SlideNavigation {
  const bound = (number: number) => Math.max(1, Math.min(count, number));
  return { current: bound(wanted), count, goTo: (number) => set(bound(number)) };
}

/** Returns whether the key was handled. */
export function navigateByKey(event: KeyboardEvent, { current, count, goTo }: SlideNavigation): boolean {
  // Space presses a focused button.
  if (event.key === ' ' && event.target instanceof HTMLButtonElement) return false;
  let target: number;
  if (['ArrowLeft', 'ArrowUp', 'PageUp'].includes(event.key)) target = current - 1;
  else if (['ArrowRight', 'ArrowDown', 'PageDown', ' '].includes(event.key))
    target = current + (event.shiftKey ? -1 : 1);
  else if (event.key === 'Home') target = 1;
  else if (event.key === 'End') target = count;
  else return false;
  event.preventDefault();
  goTo(target);
  return true;
}

/** For the mouse-down on a group of buttons. A focused button that becomes disabled would swallow the keys. */
export function keepFocusOnHost(event: MouseEvent): void {
  event.preventDefault();
  event.currentTarget.closest<HTMLElement>('[tabindex]')?.focus();
}

export function SlidePager({ current, count, goTo }: SlideNavigation) {
  return (
    <>
      <IconButton icon={ChevronLeft} label="上一页" disabled={current <= 1} onClick={() => goTo(current - 1)} />
      <span className="zarn-pptx-counter" role="status">
        {current} / {count}
      </span>
      <IconButton icon={ChevronRight} label="下一页" disabled={current >= count} onClick={() => goTo(current + 1)} />
    </>
  );
}
