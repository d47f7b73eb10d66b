import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import type { SettledPath } from '#shared/bridge/files';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { uidToKey, userDataRoot } from '../../src/core/base/data-dir/user-root.ts';
import { skillText, writeFiles } from '../../src/core/skills/testing/user-folder.ts';
import { readAccount } from '../faults/account.ts';
import { storedDrive } from '../support/drive.ts';
import { computer, control, fakeProgram, page, setUpJourney } from '../support/journey.ts';
import { wordDocument } from '../support/office.ts';
import { signIn, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';
import { NOT_TODAY } from '../support/schedule.ts';

declare const zarn: ZarnApi;

const MARK = '工资单';
const OTHER_MEMORY = '喜欢简短的回答';
/** What arrives only after the next user has signed in. */
const LATE_MS = 15_000;
const LATE_PACKS = ['/packs/folder-tidy-1.zip', '/connector-packs/text-tools-1.zip'];

/** Ships a skill with an npm package, and an npm that never ends. */
async function provideSkillPackages(): Promise<void> {
  writeFiles(join(computer.dir, 'installation/resources/skills'), {
    'manifest.json': JSON.stringify({ skills: [{ slug: 'greet', version: '1' }] }),
    'greet/SKILL.md': skillText('greet'),
    'greet/package.json': '{}',
  });
  const runtimes = writeFiles(join(computer.dataDir, 'pelvoDevuDebug/runtime'), {
    '.version': 'node',
    'node/lib/node_modules/npm/bin/npm-cli.js': 'require("node:child_process").spawnSync("sleep", ["4322"])',
  });
  await mkdir(join(runtimes, 'node/bin'));
  await symlink(process.execPath, join(runtimes, 'node/bin/node'));
}

/** Switches memory sync on for both users. The first one's summary is sent, but the cloud doesn't reply. */
function provideMemory(): void {
  control.cloudAgent.silentMemoryAction = 'MemoryFileWrite';
  for (const [index, { uid }] of ACCOUNTS.entries())
    writeFiles(userDataRoot(join(computer.dataDir, 'pelvoDevuDebug'), uidToKey(uid)), {
      'ostrum/.pelvoruntime': 'MEMORYSYNC=true\n',
      'ostrum/summary.md': index === 0 ? MARK : OTHER_MEMORY,
    });
}

setUpJourney({
  async prepare() {
    await provideSkillPackages();
    provideMemory();
    await fakeProgram('soffice', 'sleep 4321 & wait');
    await fakeProgram('xdg-open');
    return { ZARN_OFFICE_CONVERT: 'on', ZARN_DOCX_WARM: '0' };
  },
});

const running = () => processesOf(computer.dir).map(({ command }) => command);

test.runIf(process.platform === 'linux')(
  'signing out ends every long operation, and the next user finds nothing of them',
  { timeout: 180_000 },
  async () => {
    const file = storedDrive().addFile(`${MARK}.csv`, '1,2,3\n'.repeat(100_000));
    const upload = join(computer.dir, `${MARK}.txt`);
    await writeFile(upload, '1'.repeat(600_000));
    await writeFile(join(computer.dir, `${MARK}.docx`), wordDocument([MARK]));
    control.drive.bytesPerSecond = 10_000;
    for (const path of LATE_PACKS) control.delays[path] = LATE_MS;

    await startTask(page, `迟答 60 ${MARK}`);
    const ended = await page.evaluateHandle(
      async ({ dir, mark, path, download, schedule }) => {
        const { id: workspaceId } = await zarn.workspaces.create(mark, dir);
        const task = await zarn.cron.create({ name: mark, prompt: `迟答 60 ${mark}`, schedule });
        await zarn.cron.runNow(task.id);
        await zarn.connectors.loadDirectory();
        await zarn.connectors.install('todo');
        const { columns } = await zarn.skills.queryMarketPage([]);
        const skill = columns.flatMap(({ contents }) => contents).find(({ slug }) => slug === 'folder-tidy')!;
        await zarn.files.admitPaths([path]);
        const work = [
          zarn.skills.installMarketSkill({ ...skill, packUrl: skill.packUrl! }),
          zarn.connectors.install('text-tools'),
          zarn.connectors.login('todo'),
          zarn.connectors.login('demo-docs'),
          zarn.cloudFiles.upload({ path: path as SettledPath }),
          zarn.cloudFiles.download(download),
          zarn.files.readPreview(workspaceId, `${mark}.docx`),
        ];
        return { all: Promise.allSettled(work) };
      },
      {
        dir: computer.dir,
        mark: MARK,
        path: upload,
        download: { id: file.id, name: file.fileName, size: file.size },
        schedule: NOT_TODAY,
      },
    );
    for (const command of ['sleep 4321', 'sleep 4322', 'tool.cjs', 'demo-docs']) {
      await expect.poll(running, { timeout: 30_000 }).toContainEqual(expect.stringContaining(command));
    }
    await expect.poll(() => LATE_PACKS.filter((path) => !control.requests[path])).toEqual([]);
    await expect.poll(() => JSON.stringify(control.cloudAgent.received), { timeout: 30_000 }).toContain(MARK);

    await page.evaluate(() => zarn.auth.logout());
    const isOwn = (command: string) => command.includes('core/main.js') || command.includes('chrom');
    await expect.poll(() => running().filter((command) => !isOwn(command))).toEqual([]);

    control.cloudAgent.silentMemoryAction = undefined;
    await signIn(page, 'other');
    control.drive.bytesPerSecond = undefined;
    await ended.evaluate(({ all }) => all);
    // This connector is the computer's, and all its users have the skill. It may come only after the sign-in.
    await expect.poll(async () => (await readAccount(page)).skills, { timeout: 30_000 }).not.toEqual([]);
    const { text, skills, ...lists } = await readAccount(page);
    expect(skills.map(({ id }) => id)).toEqual(['demo-docs-cli']);
    expect(text).not.toContain(MARK);
    expect(Object.entries(lists).filter(([, items]) => items.length > 0)).toEqual([]);
    const { memoryFiles } = control.cloudAgent;
    await expect.poll(() => JSON.stringify(memoryFiles), { timeout: 30_000 }).toContain(OTHER_MEMORY);
    expect(JSON.stringify(memoryFiles)).not.toContain(MARK);
  },
);
