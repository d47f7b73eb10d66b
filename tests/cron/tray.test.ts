/*
 * Checks that a task fires while the window is closed and that a click on its notification leads
 * to the result. Small scripts stand in for the desktop programs: one records the notification and
 * answers as if it had been clicked, which makes the application open a window to attach to.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { attachToWindow, computer, fakeProgram, page, programsDir, setUpJourney } from '../support/journey.ts';

declare const zarn: ZarnApi;

const MINUTE_MS = 60_000;
/** Leaves time to close the window. */
const LEAD_MS = 8000;

setUpJourney({
  async prepare() {
    // Records the notification, and clicks it.
    await fakeProgram('notify-send', 'echo "$@" > "$(dirname "$0")/notified"; echo default');
    await fakeProgram('yad', 'exec sleep 600');
    // Lists the icon's window as nested in a tray.
    await fakeProgram('xwininfo', `echo "        0x1 (\\"yad\\" \\"tray-icon-$PPID\\")"`);
  },
});

test.runIf(process.platform === 'linux')(
  'a task fires on time while the window is closed, and its notification opens the result',
  async () => {
    await page.evaluate(() => zarn.cron.list());
    // Rounds up to a full minute that is at least eight seconds away. At 10:00:50 this gives
    // 10:01:00, but at 10:00:55 it gives 10:02:00. The wait is thus at most 68 seconds, within the
    // 90 allowed below.
    const runAt = Math.ceil((Date.now() + LEAD_MS) / MINUTE_MS) * MINUTE_MS;
    const task = { name: '关窗提醒', prompt: '列出文件', schedule: { kind: 'once', runAt } } as const;
    await page.evaluate((input) => zarn.cron.create(input), task);
    await page.close();
    await computer.forgetWindow();

    // The file doesn't exist before the first notification, which reads as empty.
    const notification = () => readFile(join(programsDir(), 'notified'), 'utf8').catch(() => '');
    await expect.poll(notification, { timeout: 90_000 }).toContain('任务已完成');
    await attachToWindow();
    await page.getByTestId('chat-user').filter({ hasText: '列出文件' }).waitFor();
    const [run] = await page.evaluate(() => zarn.cron.listRuns());
    expect(run!.startedAt - runAt).toBeGreaterThanOrEqual(0);
    expect(run!.startedAt - runAt).toBeLessThan(5000);
  },
  120_000,
);
