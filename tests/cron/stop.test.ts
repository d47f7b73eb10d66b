/*
 * Starts a scheduled task by hand, stops it in its conversation and checks that the page, the
 * history of the task and the phone all show it as stopped. The steps depend on each other: the
 * stop needs a run at work, and the history and the phone are looked at after it. Everything is
 * repeated for each dialect, with an application of its own.
 */
import { describe, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { audit } from '../support/audit.ts';
import { DIALECTS } from '../support/dialects.ts';
import { page, setUpJourney } from '../support/journey.ts';
import { headline } from '../support/person.ts';
import { openPhone } from '../support/phone.ts';
import { NOT_TODAY } from '../support/schedule.ts';
import { card, chooseFromCard, history, openTasksPage } from './tasks-page.ts';

declare const zarn: ZarnApi;

describe.each(DIALECTS)('$dialect dialect', ({ env }) => {
  setUpJourney({ prepare: async () => env });

  test('a run that the user stops is stopped in its conversation, in the list of runs and on the phone', async () => {
    await page.evaluate((task) => zarn.cron.create(task), { name: '晨报', prompt: '慢', schedule: NOT_TODAY });
    await openTasksPage();
    await card('晨报').getByRole('button', { name: '立即执行' }).click();
    await page
      .getByTestId(/^task-/)
      .filter({ hasText: '晨报' })
      .getByRole('link')
      .click();
    // The agent doesn't stream a run's answer. If it has recorded nothing at first, it is read again after 20 seconds.
    await page.getByTestId('chat-answer').waitFor({ timeout: 45_000 });
    // Pressed only once part of the answer is shown, so that a run in progress is stopped and not
    // one about to start.
    await page.getByTestId('composer-stop').click();
    await headline(page).filter({ hasText: '已停止' }).waitFor();

    await openTasksPage();
    await chooseFromCard('晨报', '运行记录');
    await history().getByRole('listitem').filter({ hasText: '已停止' }).getByText('已中断').waitFor();
    await audit('stopped run');

    const phone = await openPhone();
    await phone.getByText('晨报').first().click();
    // The status stands beside the answer and not in it, hence the step up to the parent element.
    await phone.getByRole('article', { name: '回答' }).locator('..').getByText('已停止').waitFor();
  });
});
