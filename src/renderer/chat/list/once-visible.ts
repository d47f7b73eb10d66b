import type { RefObject } from 'react';
import { flushSync } from 'react-dom';

/** Time per frame for running callbacks. The rest are deferred to the next frame. */
const FRAME_BUDGET_MS = 6;

/** Calls back once when an element nears the viewport of a scroll container. */
export class OnceVisible {
  readonly #view: RefObject<Element | null>;
  readonly #margin: string;
  readonly #callbacks = new Map<Element, () => void>();
  #observer?: IntersectionObserver;
  /** Entries waiting for their callback, nearest first. */
  #near: IntersectionObserverEntry[] = [];

  constructor(view: RefObject<Element | null>, margin: string) {
    this.#view = view;
    this.#margin = margin;
  }

  /** Returns a function that stops observing. */
  observe(element: Element, callback: () => void): () => void {
    this.#observer ??= new IntersectionObserver((entries) => this.#onIntersection(entries), {
      root: this.#view.current,
      rootMargin: this.#margin,
    });
    this.#callbacks.set(element, callback);
    this.#observer.observe(element);
    return () => this.#forget(element);
  }

  #onIntersection(entries: IntersectionObserverEntry[]): void {
    const seen = new Set(entries.map(({ target }) => target));
    const near = [...this.#near.filter(({ target }) => !seen.has(target)), ...entries.filter((e) => e.isIntersecting)];
    if (this.#near.length === 0 && near.length > 0) requestAnimationFrame(() => this.#runCallbacks());
    this.#near = near.toSorted((a, b) => distance(a) - distance(b));
  }

  #runCallbacks(): void {
    const until = performance.now() + FRAME_BUDGET_MS;
    while (this.#near.length > 0 && performance.now() < until) {
      const { target } = this.#near.shift()!;
      const callback = this.#callbacks.get(target);
      this.#forget(target);
      if (callback) flushSync(callback);
    }
    if (this.#near.length > 0) requestAnimationFrame(() => this.#runCallbacks());
  }

  #forget(element: Element): void {
    this.#callbacks.delete(element);
    this.#observer?.unobserve(element);
  }
}

function distance({ boundingClientRect, rootBounds }: IntersectionObserverEntry): number {
  const middle = (rect: DOMRectReadOnly) => rect.top + rect.height / 2;
  return Math.abs(middle(boundingClientRect) - middle(rootBounds!));
}
