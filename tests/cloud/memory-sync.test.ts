import { mkdir, readFile, readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { FUSED_GLOBAL_MEMORY_FILE_NAME } from '#shared/mirror/protocol';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { computer, control, page, setUpJourney, startApp } from '../support/journey.ts';
import { headline, startTask } from '../support/person.ts';

setUpJourney();

test('once switched on, the summary reaches the cloud and the fused memory comes back', async () => {
  const cloud = control.cloudAgent;
  cloud.secondDeviceSummary = '在手机上：常去杭州出差';
  await startTask(page, '你好');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await computer.closeWindow(page);
  expect(JSON.stringify(cloud.received)).not.toContain('MemoryQuery');

  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  const folder = join(users, (await readdir(users))[0]!, 'ostrum');
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, 'summary.md'), '在电脑上：喜欢简短的回答');
  await writeFile(join(folder, '.pelvoruntime'), 'MEMORYSYNC=true\n');
  await startApp();

  const read = (name: string) => readFile(join(folder, name), 'utf8').catch(() => '');
  await expect
    .poll(() => read(FUSED_GLOBAL_MEMORY_FILE_NAME), { timeout: 30_000 })
    .toBe('在电脑上：喜欢简短的回答\n\n在手机上：常去杭州出差\n');
  const snapshots = Object.values(cloud.memoryFiles[ACCOUNTS[0].uid]!).map((text): unknown => JSON.parse(text));
  expect(snapshots).toMatchObject([{ deviceType: 'windows_pc', summaryMarkdown: '在电脑上：喜欢简短的回答' }]);
  await expect.poll(() => read('.pelvoruntime')).toMatch(/^MEMORYSYNC=true\n.*PushLastTime=20.*FetchLastTime=20/s);
});
