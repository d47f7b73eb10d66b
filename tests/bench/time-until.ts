import type { PageTools } from './page-tools.ts';

const PAUSE_MS = 200;

/** Runs the statement in the page and returns the milliseconds until the first frame that meets the condition. */
export async function timeUntil(page: PageTools, statement: string, condition: string): Promise<number> {
  return page.evaluate(`(async () => {
    await new Promise((resolve) => setTimeout(resolve, ${PAUSE_MS}));
    const start = performance.now();
    ${statement};
    do await new Promise(requestAnimationFrame);
    while (!(${condition}));
    await new Promise((resolve) => setTimeout(resolve));
    return performance.now() - start;
  })()`);
}
