/*
 * Runs the real agent from an installation folder that the tests alter, to check which Node
 * runtime it uses and whether sandbox settings take hold, last through a restart and are reported
 * honestly. shipNode places a numbered runtime there, and the number it prints tells which one
 * ran. memoryEnvironment reads the variables of a running process to find that runtime and the
 * agent's configuration. The second test carries on with the account and window left by the first.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { parse } from 'yaml';
import { AGENT_PROGRAM } from '#shared/agent/agent-files';
import { EMPTY_FS, EMPTY_NETWORK } from '#shared/agent/sandbox';
import type { ZarnApi } from '#shared/bridge/contract';
import { createPlatform } from '#shell';
import { computer, fakeProgram, page, setUpJourney, startApp } from '../support/journey.ts';
import { approve, headline, signIn, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';

declare const zarn: ZarnApi;

setUpJourney({ app: 'not-started' });

/** Adds a fake bundled Node runtime (a shell script) to the installation. */
async function shipNode(version: string): Promise<void> {
  const { archive, required } = createPlatform().runtimes.node;
  // The archive must contain a top folder named `node`, so the script is laid out in a temporary
  // folder and packed from there. `VERSION` beside it names the shipped version.
  const packed = await mkdtemp(join(computer.dir, 'packed-'));
  await mkdir(join(packed, 'node/bin'), { recursive: true });
  await writeFile(join(packed, 'node', required[0]!), `#!/bin/sh\necho provided ${version}\n`, { mode: 0o755 });
  const shipped = join(computer.dir, 'installation/resources/node');
  await mkdir(shipped, { recursive: true });
  execFileSync('tar', ['-czf', join(shipped, '..', archive), '-C', packed, 'node']);
  await writeFile(join(shipped, 'VERSION'), version);
}

const memoryPrograms = () =>
  processesOf(computer.dir).filter(({ command }) => command.includes('ostrum_memory_service'));

/** Returns the memory service's environment, which it inherits from the agent. */
function memoryEnvironment(): Record<string, string> {
  const [memory] = memoryPrograms();
  // The entries are separated by NUL characters. The pattern splits at the first `=` only, so
  // `A=b=c` becomes `A` and `b=c`, and the `s` flag keeps values that contain line breaks whole.
  return Object.fromEntries(memory!.environment.split('\0').map((entry) => entry.split(/=(.*)/s, 2)));
}

test('the agent uses the bundled runtime and obeys the sandbox settings', async ({ skip }) => {
  skip(process.platform !== 'linux');
  await shipNode('1');
  // A container may not keep the computer awake.
  await fakeProgram('systemd-inhibit', 'cat');
  await startApp();
  await signIn(page);
  await startTask(page, '运行 `node`');
  await approve(page);
  // Only the shipped script prints this text, so a Node found elsewhere on the machine can't make
  // the test pass.
  await page.getByTestId('chat-answer').filter({ hasText: 'provided 1' }).waitFor();
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(memoryPrograms()).toHaveLength(1);

  // Deny read access to a folder. The agent restarts to apply the rule.
  const secret = join(computer.dir, 'secret');
  await mkdir(secret);
  await writeFile(join(secret, 'a.txt'), '工资表');
  await page.getByRole('button', { name: '设置' }).click();
  await page.getByRole('button', { name: '本机' }).click();
  // Typed with blanks around it on purpose: the name read back after the restart has none.
  await page.getByLabel('设备名称').fill('  书房的电脑 ');
  await page.getByLabel('设备名称').press('Enter');
  await page.getByRole('switch', { name: '保持唤醒' }).click();
  await page.getByRole('button', { name: '安全中心' }).click();
  await page.getByRole('switch', { name: '沙箱' }).click();
  const denied = page.getByRole('textbox', { name: '禁止读取的文件夹' });
  // A relative path is refused with a message, which has to be dismissed before the field is used
  // again.
  await denied.fill('secret');
  await denied.press('Enter');
  await page.getByText('请输入绝对路径').waitFor();
  await page.getByRole('button', { name: '知道了' }).click();
  await denied.fill(secret);
  // A rule that is typed but not added yet holds the save back.
  await page.getByRole('button', { name: '保存' }).click();
  // Instead of saving, the app moves the focus back to the field with the unfinished rule. Enter
  // then adds it, and the second save goes through.
  expect(await denied.evaluate((field) => field === document.activeElement)).toBe(true);
  await denied.press('Enter');
  await page.getByRole('button', { name: '保存' }).click();
  await page.getByText('规则已生效').waitFor();
  await page.getByRole('button', { name: '关闭', exact: true }).click();

  // Quitting ends all processes, and the settings persist.
  await computer.closeWindow(page);
  // Checked without polling: once the window is closed, no process may be left. The log must not
  // speak of an unclean exit either.
  expect(processesOf(computer.dir)).toEqual([]);
  expect(await computer.log()).not.toContain('未确认正常退出');
  // Replaced while the app is closed, so the next start has to notice the new version and unpack
  // it over the old one.
  await shipNode('2');
  await startApp();
  // Without the blank, the path would open the skill menu, which takes the Enter key.
  await startTask(page, `读取文件 ${join(secret, 'a.txt')} `);
  await headline(page)
    .filter({ hasText: /已完成/ })
    .waitFor();
  await expect.poll(() => page.getByTestId('chat-page').innerText()).toContain('不允许');
  // Read only after the refusal has appeared, so the missing file content isn't just an answer
  // that hasn't arrived.
  expect(await page.getByTestId('chat-page').innerText()).not.toContain('工资表');

  const settings = await page.evaluate(async () => ({
    sandbox: await zarn.rezuvevoviz.getSandboxSecurityConfig(),
    names: [await zarn.channel.getDeviceName(), await zarn.channel.getHostname()],
    keepAwake: await zarn.channel.getKeepAwake(),
  }));
  // An exact comparison: the refused relative path must not have been stored next to the absolute
  // one, and the network rules stay empty.
  expect(settings).toEqual({
    sandbox: { enabled: true, filesystem: { ...EMPTY_FS, denyRead: [secret] }, network: EMPTY_NETWORK },
    names: ['书房的电脑', hostname()],
    keepAwake: true,
  });
  const { ZARN_NODE_EXE: node, REZUVEVOVIZ_HOME: workspace } = memoryEnvironment();
  expect(await readFile(node!, 'utf8')).toContain('provided 2');
  // The uid is in single quotes, so this is literal text: the file holds the name of a variable,
  // not the account's id.
  expect(parse(await readFile(join(workspace!, 'config.yaml'), 'utf8'))).toMatchObject({
    sandbox: { enabled: true },
    mcp: { servers: [{ name: 'tamsel-memory' }] },
    channels: { pelvo: { enabled: true, uid: '${PELVO_CHANNEL_UID}' } },
  });
});

test('sandbox settings saved while the agent cannot run are not said to be in effect', async () => {
  await computer.closeWindow(page);
  // Without its program the agent can't start, while the window still opens and accepts settings.
  await rm(join(computer.dir, 'installation/resources', AGENT_PROGRAM));
  await startApp();
  await page.getByRole('button', { name: '设置' }).click();
  await page.getByRole('button', { name: '安全中心' }).click();
  await page.getByRole('switch', { name: '沙箱' }).click();
  await page.getByRole('button', { name: '保存' }).click();
  await page.getByText('已保存，本地服务启动后生效').waitFor();
  // Reads the count once, after the other message has appeared. Waiting for that message first
  // gives the check its meaning.
  expect(await page.getByText('规则已生效').count()).toBe(0);
});
