export type Handler<T> = (value: T) => void;

/** Returns a function that unsubscribes. */
export function subscribe<T>(handlers: Set<T>, handler: T): () => void {
  handlers.add(handler);
  return () => handlers.delete(handler);
}

/** Passes each handler its own copy. A handler that throws doesn't affect the others. */
export function emit<T>(handlers: Set<Handler<T>>, value: T): void {
  for (const handler of handlers) {
    try {
      handler(structuredClone(value));
    } catch {
      // A subscriber's error must not break billing.
    }
  }
}
