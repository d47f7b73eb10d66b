/*
 * Takes the application through an update: no new version, two rejected installers, a download
 * that finishes in the background, the installation and its cancellation. The tests share one
 * running application and depend on their order, since each continues with the page, dialog and
 * `control` settings that the previous one left. `control` decides which version is offered and
 * how its installer misbehaves, while `installDir` shows what the installer has done.
 */
import { mkdir, readFile, readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { audit } from '../support/audit.ts';
import { computer, control, page, setUpJourney } from '../support/journey.ts';

const NEWER = '99.1.0';

let installDir: string;
setUpJourney({
  async prepare() {
    installDir = join(computer.dir, 'Pelvo Devu');
    await mkdir(installDir);
    return { ZARN_INSTALL_DIR: installDir };
  },
});

const button = (name: string) => page.getByRole('button', { name });
/** The first automatic check, 30 seconds after startup, turns the button's "重新下载" back into "下载更新". */
const DOWNLOAD_AGAIN = /^(重新下载|下载更新)$/;
/**
 * Gives an empty text while the file does not exist, so polling can begin before the installer has
 * written it.
 */
const installed = () => readFile(join(installDir, 'installed.txt'), 'utf8').catch(() => '');
const downloads = () => readdir(join(computer.dataDir, 'pelvoDevuDebug/updates'));

test('reports that the app is up to date', async () => {
  await button('设置').click();
  await button('关于').click();
  await button('检查更新').click();
  await page.getByText('已是最新版本').waitFor();
});

test('an installer with a wrong checksum or served over plain HTTP is rejected', async () => {
  control.updateVersion = NEWER;
  control.installerFault = 'changed';
  await button('检查更新').click();
  const card = page.getByRole('dialog', { name: `发现新版本 v${NEWER}` });
  await card.getByText('长对话打开更快').waitFor();
  await card.getByRole('button', { name: '下载更新' }).click();
  await card.getByText('安装包校验失败，请重试或改用完整安装包').waitFor();
  await audit('failed update');
  control.installerFault = 'unencrypted';
  await card.getByRole('button', { name: DOWNLOAD_AGAIN }).click();
  await card.getByText('更新安装包下载失败，请稍后重试').waitFor();
  // Neither rejected installer may remain on the disk.
  expect(await downloads()).toEqual([]);
});

test.runIf(process.platform === 'linux')('a valid installer is downloaded and run', async () => {
  // Holds the download in progress, so that the percentage and the move to the background can be
  // observed. Clearing the fault below lets it finish.
  control.installerFault = 'stalled';
  const card = page.getByRole('dialog', { name: `发现新版本 v${NEWER}` });
  await card.getByRole('button', { name: DOWNLOAD_AGAIN }).click();
  await card.getByRole('button', { name: /下载中 \d+%/ }).waitFor();
  await card.getByRole('button', { name: '后台下载' }).click();
  await page.keyboard.press('Escape');
  await button(`新版本 v${NEWER}`).filter({ hasText: '下载中' }).waitFor();
  await audit('update in the background');
  control.installerFault = undefined;

  await button(`新版本 v${NEWER}`).filter({ hasText: '立马重启' }).click();
  expect(await downloads()).toEqual(['PelvoDevu 安装程序.exe']);
  await card.getByRole('button', { name: '查看日志' }).click();
  await page.getByText('PelvoDevu 正式发布').waitFor();
  await audit('release notes');
  await page.keyboard.press('Escape');
  await card.getByRole('button', { name: '立马重启' }).click();
  await page.getByText(`正在安装更新 ${NEWER}`).waitFor();
  // Polled because the installer runs apart from the test. The text shows the version and the
  // arguments it was started with.
  await expect.poll(installed).toBe(`PelvoDevu ${NEWER}\n/UPDATE\n/KIND=full\n/INSTDIR=${installDir}\n`);
});

test.runIf(process.platform === 'linux')('an update whose installer the user cancels is offered again', async () => {
  // This file brings about the cancellation of the installation that the previous test started.
  await writeFile(join(installDir, 'cancelled'), '');
  await page.getByRole('dialog', { name: '正在安装更新' }).waitFor({ state: 'detached' });
  await page.getByRole('dialog', { name: '发现新版本' }).getByRole('button', { name: '立马重启' }).waitFor();
});
