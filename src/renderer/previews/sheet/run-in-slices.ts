const SLICE_MS = 12;

/** Runs the steps without blocking the page. The first slice runs at once, so short work ends before this returns. */
export function runInSlices<T>(steps: Generator<void, T>, signal: AbortSignal, onDone: (result: T) => void): void {
  const end = performance.now() + SLICE_MS;
  while (!signal.aborted) {
    const step = steps.next();
    if (step.done) return onDone(step.value);
    if (performance.now() > end) return void setTimeout(() => runInSlices(steps, signal, onDone));
  }
}
