export type Handler<T> = (value: T) => void;

/** Answers the function that ends the subscription. */
export function subscribe<T>(handlers: Set<T>, handler: T): () => void {
  handlers.add(handler);
  return () => handlers.delete(handler);
}

/** Each handler gets a copy of its own; one that fails keeps nothing from the others. */
export function emit<T>(handlers: Set<Handler<T>>, value: T): void {
  for (const handler of handlers) {
    try {
      handler(structuredClone(value));
    } catch {
      // Nothing here depends on it.
    }
  }
}
