import { describe, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { audit } from '../support/audit.ts';
import { DIALECTS } from '../support/dialects.ts';
import { computer, page, restartApp, setUpJourney } from '../support/journey.ts';
import { ask, headline, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';

declare const zarn: ZarnApi;

const writer = (status: string) =>
  page
    .getByTestId('chat-team-member')
    .filter({ hasText: /撰稿人/ })
    .getByText(status);

describe.runIf(process.platform === 'linux').each(DIALECTS)('agent dialect: $dialect', ({ env }) => {
  setUpJourney({ prepare: async () => env });

  test('a team member is no longer at work once the agent has been killed, also after a restart', async () => {
    await startTask(page, '季度总结怎么写');
    await headline(page).filter({ hasText: '已完成' }).waitFor();
    const { hash } = new URL(page.url());
    await page.evaluate((id) => zarn.experts.load(id, 'report-team'), hash.split('/').at(-1)!);
    await page.reload();
    await ask(page, '慢');
    await writer('工作中').waitFor();

    const agent = processesOf(computer.dir).find(({ command }) => command.includes('--desktop-run-agent'));
    process.kill(agent!.pid, 'SIGKILL');
    await headline(page).filter({ hasText: '失败' }).waitFor();
    await writer('离线').waitFor();
    await audit('team after a crash');

    await restartApp();
    await page.evaluate((route) => (location.hash = route), hash);
    await writer('离线').waitFor();
  });
});
