import { expect, test } from 'vitest';
import { fakeProgram, page, setUpJourney } from '../support/journey.ts';
import { approve, headline, startTask } from '../support/person.ts';

const DRAFT = '说这批货我们不';
/** They send the draft, end the session, cover the message, or have just been pressed. */
const LEFT_OUT = '^(?:发送|退出登录|全屏|已复制)$';
/** Some pages have many alike, such as one for each skill. */
const MOST_OF_A_KIND = 8;

setUpJourney({
  async prepare() {
    // Nothing leaves the window, and the user cancels the dialogs of the system.
    for (const name of ['zenity', 'xdg-open']) await fakeProgram(name, 'exit 1');
  },
});

const input = () => page.getByTestId('composer-input');

/** Finds a button or link that isn't among `pressed`. Waits for a page that is loading. */
async function findButton(pressed: string[]) {
  const found = await page
    .waitForFunction(
      ({ known, leftOut, most }) => {
        for (const button of document.querySelectorAll<HTMLElement>('a[href], button, summary')) {
          const { left, top, width, height } = button.getBoundingClientRect();
          const [x, y] = [left + width / 2, top + height / 2];
          const isOnTop = button.contains(document.elementFromPoint(x, y));
          const name = (button.ariaLabel ?? button.innerText).replace(/\s+/g, ' ').trim();
          const kind = `${location.hash.split('/')[1]} ${button.className}: `;
          const isNew = !known.some((one) => one.endsWith(`: ${name}`));
          const isWanted = isNew && known.filter((one) => one.startsWith(kind)).length < most;
          if (!isWanted || !isOnTop || button.matches(':disabled') || new RegExp(leftOut).test(name)) continue;
          return { id: kind + name, x, y };
        }
        return undefined;
      },
      { known: pressed, leftOut: LEFT_OUT, most: MOST_OF_A_KIND },
      { timeout: 1000 },
    )
    .catch(() => undefined);
  return found?.jsonValue();
}

/** Tells whether the draft was sent, or the letter "q" is lost although the user can write a message. */
const findFault = () =>
  page.evaluate((draft) => {
    const sent = document.querySelectorAll(
      '[data-testid="chat-user"], [data-testid="composer-queued"], [data-testid="composer-starting"]',
    );
    if (Array.from(sent).some(({ textContent }) => textContent.includes(draft))) return 'sent';
    const field = document.querySelector<HTMLElement>('[data-testid="composer-input"]');
    const isCovered = document.querySelector('[role="dialog"], [role="menu"], [data-fullscreen]');
    // Such as the dock.
    const isElsewhere = document.activeElement?.closest('[data-own-keys]');
    return !field || isCovered || isElsewhere || field.innerText.includes('q') ? undefined : 'lost';
  }, DRAFT);

test('no button of the main pages sends a waiting draft by the next Enter, nor takes the letter that follows', async () => {
  await startTask(page, '写文件：清单.md');
  await approve(page);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  const pressed: string[] = [];
  const faults: string[] = [];
  // Grows with the pages to which the buttons lead.
  const routes = new Set([new URL(page.url()).hash, '#/']);
  for (const route of routes) {
    for (;;) {
      const layer = page.locator('[role="dialog"], [role="menu"]').last();
      for (let presses = 0; await layer.isVisible(); presses += 1) {
        // A dialog in which the letter was written asks each time.
        if (presses > 5) await page.reload();
        else await page.keyboard.press('Escape');
      }
      await page.evaluate((hash) => (location.hash = hash), route);
      if (await input().isVisible()) await input().fill(DRAFT);
      const button = await findButton(pressed);
      if (!button) break;
      pressed.push(button.id);
      await page.mouse.click(button.x, button.y);
      await page.keyboard.press('Enter');
      // The letter may choose from a menu that is closed a moment later.
      const isForLayer = await layer.isVisible();
      await page.keyboard.press('q');
      const fault = await findFault();
      if (fault && !(fault === 'lost' && isForLayer)) faults.push(`${button.id} (${fault})`);
      const hash = await page.evaluate(() => location.hash);
      if (!hash.startsWith('#/chat')) routes.add(hash);
    }
  }
  expect(faults).toEqual([]);
  expect(await page.getByRole('link', { name: DRAFT }).count()).toBe(0);
  expect(pressed.length).toBeGreaterThan(100);
});
