const INTERVAL_MS = 30_000;

/** Detects resume from sleep by a timer that fires late. Returns a function that stops watching. */
export function watchResume(onResume: () => void): () => void {
  let expected = Date.now() + INTERVAL_MS;
  const timer = setInterval(() => {
    const hasSlept = Date.now() - expected > INTERVAL_MS;
    expected = Date.now() + INTERVAL_MS;
    if (hasSlept) onResume();
  }, INTERVAL_MS);
  timer.unref();
  return () => clearInterval(timer);
}
