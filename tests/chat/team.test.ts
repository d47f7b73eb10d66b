import { describe, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { audit } from '../support/audit.ts';
import { DIALECTS } from '../support/dialects.ts';
import { computer, page, restartApp, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';

declare const zarn: ZarnApi;

const member = (name: string, status: string) =>
  page.getByTestId('chat-team-member').filter({ hasText: name }).getByText(status, { exact: true });

async function startTeamTask(): Promise<string> {
  await startTask(page, '季度总结怎么写');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  const { hash } = new URL(page.url());
  await page.evaluate((id) => zarn.experts.load(id, 'report-team'), hash.split('/').at(-1)!);
  await page.reload();
  return hash;
}

describe.runIf(process.platform === 'linux').each(DIALECTS)('agent dialect: $dialect', ({ env }) => {
  setUpJourney({ prepare: async () => env });

  test('after a stop, the panel tells who goes on and who asks, also when another expert has taken over', async () => {
    const id = (await startTeamTask()).split('/').at(-1)!;
    await ask(page, '组员动笔，请核对员来写');
    await member('核对员', '等待你的选择').waitFor();
    await page.getByTestId('composer').getByRole('button', { name: '停止' }).click();
    for (const name of ['撰稿人', '核对员']) await member(name, '已暂停 · 任务挂起 ×1').waitFor();

    await ask(page, '写文件：年度总结.md');
    await member('撰稿人', '等待你的选择').waitFor();
    await member('核对员', '已暂停 · 任务挂起 ×1').waitFor();
    await approve(page);
    await member('撰稿人', '已完成').waitFor();
    await headline(page).filter({ hasText: '已完成' }).waitFor();

    await page.evaluate(async (task) => {
      await zarn.experts.unload(task);
      await zarn.experts.load(task, 'editor');
    }, id);
    await page.reload();
    await page.getByTestId('composer-expert').filter({ hasText: '文字编辑' }).waitFor();
    await member('撰稿人', '已完成').waitFor();
  });

  test('a team member is no longer at work once the agent has been killed, also after a restart', async () => {
    const hash = await startTeamTask();
    await ask(page, '慢');
    await member('撰稿人', '工作中 · 慢').waitFor();

    const agent = processesOf(computer.dir).find(({ command }) => command.includes('--desktop-run-agent'));
    process.kill(agent!.pid, 'SIGKILL');
    await headline(page).filter({ hasText: '失败' }).waitFor();
    await member('撰稿人', '离线 · 慢').waitFor();
    await audit('team after a crash');

    await restartApp();
    await page.evaluate((route) => (location.hash = route), hash);
    await member('撰稿人', '离线 · 慢').waitFor();
  });
});
