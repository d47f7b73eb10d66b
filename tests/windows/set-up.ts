import { afterAll, beforeAll, beforeEach } from 'vitest';
import { Wine, whyNoWine } from './wine.ts';

/** The Windows installation of the test file. */
export let wine: Wine;

/**
 * Registers the hooks that create a Windows installation, or skip the tests where that is impossible. `prepare` returns
 * a function that ends what it has started.
 */
export function setUpWine(prepare: () => Promise<() => void>, reason = whyNoWine()): void {
  let end = () => {};
  beforeAll(async () => {
    if (reason && process.env.ZARN_REQUIRE_PROGRAMS) throw new Error(`This test ${reason}`);
    if (reason) return;
    wine = await Wine.create();
    end = await prepare();
  });
  beforeEach(({ skip, onTestFailed }) => {
    skip(reason !== undefined, reason);
    onTestFailed(async () => console.error(await wine.output()));
  });
  afterAll(async () => {
    end();
    await wine?.dispose();
  });
}
