import type { RefObject } from 'react';

/** Tells once when an element comes near the part of a scrolled view that is seen. */
export class OnceVisible {
  readonly #view: RefObject<Element | null>;
  readonly #margin: string;
  readonly #callbacks = new Map<Element, () => void>();
  #observer?: IntersectionObserver;

  constructor(view: RefObject<Element | null>, margin: string) {
    this.#view = view;
    this.#margin = margin;
  }

  /** Answers what takes the wish back. */
  observe(element: Element, callback: () => void): () => void {
    this.#observer ??= new IntersectionObserver((entries) => this.#tell(entries), {
      root: this.#view.current,
      rootMargin: this.#margin,
    });
    this.#callbacks.set(element, callback);
    this.#observer.observe(element);
    return () => this.#forget(element);
  }

  #tell(entries: IntersectionObserverEntry[]): void {
    for (const { isIntersecting, target } of entries) {
      const callback = isIntersecting && this.#callbacks.get(target);
      if (!callback) continue;
      this.#forget(target);
      callback();
    }
  }

  #forget(element: Element): void {
    this.#callbacks.delete(element);
    this.#observer?.unobserve(element);
  }
}
