import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { canMount, mountSilentDrive } from '#core/base/testing';
import type { ZarnApi } from '#shared/bridge/contract';
import { computer, page, setUpJourney, startApp } from '../support/journey.ts';
import { headline, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

setUpJourney();

test.runIf(canMount())('tasks on a drive that does not answer stop nothing else', async () => {
  const drive = join(computer.dir, '网盘');
  const local = join(computer.dir, '本地');
  const projects = ['一', '二', '三', '四', '五'].map((name) => join(drive, name));
  for (const folder of [local, ...projects]) await mkdir(folder, { recursive: true });
  await writeFile(join(local, '汇总.md'), '# 汇总');
  const [localId, ...ids] = await page.evaluate(
    async (folders) => {
      const workspaceIds = [];
      for (const path of folders) {
        const { id: workspaceId } = await zarn.workspaces.create(path.slice(-1), path);
        const { id } = await zarn.chat.createConversation('项目', workspaceId, 'devu');
        await zarn.chat.send(id, '你好', { workspaceId, permissionProfile: 'default' });
        workspaceIds.push(workspaceId);
      }
      return workspaceIds;
    },
    [local, ...projects],
  );
  await computer.closeWindow(page);

  const unmount = mountSilentDrive(drive);
  try {
    await startApp();
    await startTask(page, '你好');
    await headline(page).filter({ hasText: '已完成' }).waitFor();
    const seen = await page.evaluate(
      async ([there, gone]) => {
        const accesses = gone.flatMap((workspaceId): Promise<unknown>[] => [
          zarn.workspaces.pathExists(workspaceId),
          zarn.workspaces.ensureHostDir(workspaceId),
          zarn.terminal.open({ workspaceId }),
          zarn.review.watch({ workspaceId }),
          zarn.workspaces.listDirectory({ workspaceId, relativePath: '' }).then(({ ok }) => ok || Promise.reject()),
          zarn.workspaces.searchFiles({ workspaceId, query: '' }).then(({ ok }) => ok || Promise.reject()),
          zarn.files.readPreview(workspaceId, '汇总.md').then(({ ok }) => ok || Promise.reject()),
        ]);
        return {
          shown: await zarn.files.readPreview(there, '汇总.md'),
          isListed: (await zarn.workspaces.listDirectory({ workspaceId: there, relativePath: '' })).ok,
          hasArtifacts: (await zarn.files.listConversationArtifacts()).ok,
          missing: await zarn.workspaces.findMissing([there, ...gone]),
          reached: (await Promise.allSettled(accesses)).filter(({ status }) => status === 'fulfilled'),
        };
      },
      [localId!, ids] as const,
    );
    expect(seen).toEqual({
      shown: { ok: true, kind: 'text', content: '# 汇总' },
      isListed: true,
      hasArtifacts: true,
      missing: [],
      reached: [],
    });
    await startTask(page, '你好');
    await headline(page).filter({ hasText: '已完成' }).waitFor();
    await computer.closeWindow(page);
  } finally {
    unmount();
  }
});
