import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { uidToKey, userDataRoot } from '../../src/core/base/data-dir/user-root.ts';
import { computer, page, restartApp, setUpJourney } from '../support/journey.ts';

setUpJourney();

test('the launch-at-login and telemetry settings are applied and persist', async ({ skip }) => {
  skip(process.platform !== 'linux');
  const openSettings = async () => {
    await page.getByRole('button', { name: '设置' }).click();
    await page.getByRole('button', { name: '本机' }).click();
  };
  await openSettings();
  const autoLaunch = () => page.getByRole('switch', { name: '开机启动' });
  const telemetry = () => page.getByRole('switch', { name: '使用情况统计' });
  await page.getByText(join(computer.dataDir, 'pelvoDevuDebug'), { exact: true }).waitFor();
  await page.getByText(/已用 [\d.]+ [KM]B · 磁盘可用 [\d.]+ [MGT]B/).waitFor();
  await autoLaunch().click();
  await telemetry().click();

  const entry = () => readFile(join(computer.dataDir, 'autostart/pelvoDevuDebug.desktop'), 'utf8').catch(() => '');
  await expect.poll(entry).toMatch(/^Exec=".*node" ".*main\.js"$/m);
  const userRoot = userDataRoot(join(computer.dataDir, 'pelvoDevuDebug'), uidToKey(ACCOUNTS[0].uid));
  const prefs = () => readFile(join(userRoot, 'ui-prefs.json'), 'utf8').catch(() => '');
  await expect.poll(prefs).toContain('"telemetryEnabled": false');

  await restartApp();
  await openSettings();
  await expect.poll(() => telemetry().getAttribute('aria-checked')).toBe('false');
  expect(await autoLaunch().getAttribute('aria-checked')).toBe('true');
  await autoLaunch().click();
  await expect.poll(entry).toBe('');
});
