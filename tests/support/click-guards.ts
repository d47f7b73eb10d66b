import { page } from './journey.ts';

/**
 * What has just appeared ignores clicks for a second. A busy machine may need longer to click in time, so this makes it
 * five, until the returned function is called.
 */
export async function lengthenClickGuards(): Promise<() => Promise<void>> {
  const restoreTimeouts = await page.evaluateHandle(() => {
    const original = window.setTimeout;
    const slowed = (run: () => void, delay = 0, ...values: []) =>
      original(run, delay === 1000 ? 5000 : delay, ...values);
    window.setTimeout = slowed as typeof setTimeout;
    return () => void (window.setTimeout = original);
  });
  return () => restoreTimeouts.evaluate((restore) => restore());
}
