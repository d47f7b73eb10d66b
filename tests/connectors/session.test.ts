/*
 * Checks how long a connector's command lives: across a restart, through a sign-out and up to the
 * end of a turn. The first test installs a connector from the test process straight into the
 * user's folder and lets the app find it at its next start. The second watches the system's
 * processes to see that a command leaves none behind.
 */
import { execFile } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { DATA_DIR_NAME } from '#core/base';
import type { ZarnApi } from '#shared/bridge/contract';
import { packConnector } from '../../dev/connectors/pack.ts';
import { TEXT_TOOLS } from '../../dev/connectors/samples.ts';
import { createTestManager } from '../../src/core/connectors/testing/manager.ts';
import { computer, page, restartApp, setUpJourney } from '../support/journey.ts';
import { approve, signIn, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';

declare const zarn: ZarnApi;

setUpJourney();

test('an installed connector is restored at the start, and its command works only while its user is signed in', async () => {
  const users = join(computer.dataDir, DATA_DIR_NAME, 'users');
  const root = join(users, readdirSync(users)[0]!);
  const key = computer.development.cloud.connectorKey;
  // Works on the same folder as the app, which learns of the installation only through the restart
  // below.
  const earlier = createTestManager(computer.dir, { dovrinRootProvider: () => root, trustKeys: [key.trusted] });
  earlier.offer('text-tools', packConnector(TEXT_TOOLS, key));
  await earlier.manager.install('text-tools');
  earlier.manager.invalidateSession();
  const shim = join(root, 'connectors-v2/bin/znw-text-tools');
  // Runs the command outside the app, as a terminal would. Success gives its output and failure
  // its error text, so both can be checked as plain text.
  const count = () =>
    promisify(execFile)(process.execPath, [`${shim}.cjs`, 'count', '你好']).then(
      ({ stdout }) => stdout,
      ({ stderr }: { stderr: string }) => stderr,
    );

  await restartApp();
  await startTask(page, '用连接器 `znw-text-tools count 春眠不觉晓`');
  await approve(page);
  await page.getByText(/连接器返回.*"characters":5/).waitFor();

  // Removed by the user before the sign-out, this skill must not return when the next sign-in
  // restores the connector.
  await page.evaluate(() => zarn.skills.uninstall('connector-text-tools-usage'));
  await page.evaluate(() => zarn.auth.logout());
  expect(await count()).toContain('连接器命令通道不可用');
  await expect.poll(() => existsSync(`${shim}.broker.json`)).toBe(false);

  await signIn(page);
  await expect.poll(count, { timeout: 30_000 }).toContain('"characters":2');
  const skills = await page.evaluate(() => zarn.skills.list());
  expect(skills.map(({ id }) => id)).not.toContain('connector-text-tools-usage');
});

test.runIf(process.platform === 'linux')(
  'a command that floods its output, or whose turn is stopped, ends with its children',
  async () => {
    const running = () => processesOf(computer.dir).filter(({ command }) => /tool\.cjs|setInterval/.test(command));
    await startTask(page, '用连接器 `znw-text-tools flood`');
    await approve(page);
    await page.getByText(/连接器返回.*连接器命令输出过多，已终止/).waitFor({ timeout: 60_000 });
    await expect.poll(running).toEqual([]);

    await startTask(page, '用连接器 `znw-text-tools hang`');
    await approve(page);
    // Two processes must be seen running first, or the empty list after the stop would prove
    // nothing.
    await expect.poll(running, { timeout: 30_000 }).toHaveLength(2);
    await page.getByRole('button', { name: '停止' }).click();
    await expect.poll(running, { timeout: 30_000 }).toEqual([]);
  },
);
