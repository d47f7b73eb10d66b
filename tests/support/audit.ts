import { join } from 'node:path';
import axeCore from 'axe-core';
import { expect } from 'vitest';
import { page } from './journey.ts';

declare const axe: typeof axeCore;

/** Runs in the page. Returns one line for each element that breaks a rule. */
async function findViolations({ theme, foreign }: { theme: string; foreign: string[] }): Promise<string[]> {
  document.documentElement.dataset.theme = theme;
  // Colours are wrong during a fade, and a transition of an inherited colour can start another one in a child.
  const isFading = (animation: Animation) =>
    animation.playState === 'running' && animation.effect?.getComputedTiming().endTime !== Infinity;
  do await new Promise(requestAnimationFrame);
  while (document.getAnimations().some(isFading));

  // The focus guards around an open menu are hidden and focusable on purpose. They pass the focus on at once, so it
  // never rests on a hidden element, but axe can't see React's focus handlers.
  const exclude = ['[data-base-ui-focus-guard]', ...foreign];
  // The browser itself lets the keyboard reach a part that scrolls, which axe doesn't know.
  const rules = { 'scrollable-region-focusable': { enabled: false } };
  const { violations } = await axe.run({ exclude }, { resultTypes: ['violations'], rules });
  return violations.flatMap(({ id, nodes }) =>
    nodes.map(({ html, failureSummary }) => `${id}: ${html.slice(0, 200)} ${failureSummary}`),
  );
}

/**
 * Checks what is on screen in both themes. The test goes on after a violation, so that one run lists them all.
 * `foreign` holds selectors of ready-made components, whose markup is not ours to mend.
 * `ZARN_SCREENSHOTS` names a folder for a picture of each screen in each theme.
 */
export async function audit(screen: string, foreign: string[] = [], target = page): Promise<void> {
  // The content security policy forbids script tags, but does not apply to evaluated code.
  if (!(await target.evaluate(() => 'axe' in window))) await target.evaluate(axeCore.source);
  for (const theme of ['dark', 'light'] as const) {
    // Any page but the app's follows the system's theme.
    if (target !== page) await target.emulateMedia({ colorScheme: theme });
    const violations = await target.evaluate(findViolations, { theme, foreign });
    const folder = process.env.ZARN_SCREENSHOTS;
    if (folder) await target.screenshot({ path: join(folder, `${screen} ${theme}.png`) });
    expect.soft(violations, `${screen}, ${theme}`).toEqual([]);
  }
}

/** Waits for a menu, list or dialog to open, checks the screen and closes it. */
export async function auditPopup(screen: string, popup = page.getByRole('menu')): Promise<void> {
  await popup.waitFor();
  await audit(screen);
  await page.keyboard.press('Escape');
  await popup.waitFor({ state: 'hidden' });
}
