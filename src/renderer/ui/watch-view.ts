/** Calls back when an element is scrolled, or when it or one of `others` changes its size. Returns how to stop that. */
export function watchView(scroller: Element, onChange: () => void, others: Iterable<Element> = []): () => void {
  const observer = new ResizeObserver(onChange);
  for (const element of [scroller, ...others]) observer.observe(element);
  scroller.addEventListener('scroll', onChange, { passive: true });
  return () => {
    observer.disconnect();
    scroller.removeEventListener('scroll', onChange);
  };
}
