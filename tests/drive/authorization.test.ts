/*
 * Takes the drive's authorization through refusal, expiry, sign-out, restart and a change of user.
 * `phone` plays the user's phone by posting a choice to the drive's page, while the tests watch
 * the QR code in the app. The tests build on each other: the second starts on the page and with
 * the grant that the first leaves, and grants again at its end for the third.
 */
import { expect, test } from 'vitest';
import { audit } from '../support/audit.ts';
import { button, chooseForRow, openMyFiles, shown, storedDrive, switchUser } from '../support/drive.ts';
import { computer, control, page, restartApp, setUpJourney } from '../support/journey.ts';
import { ask, headline } from '../support/person.ts';

const qrCode = () => page.getByRole('img', { name: '云空间授权二维码' });
const phone = (choice: string) =>
  fetch(computer.development.cloud.drivePage, { method: 'POST', body: new URLSearchParams({ choice }) });

setUpJourney({
  async prepare() {
    storedDrive().addFile('私人.txt', 'x');
    return computer.development.cloud.driveEnv;
  },
});

/**
 * The code must be on screen before it is scanned, and its disappearance tells the caller that the
 * grant has arrived.
 */
async function grant(): Promise<void> {
  await qrCode().waitFor();
  await phone('scan');
  await shown('已扫码，请在手机上确认');
  await phone('confirm');
  await qrCode().waitFor({ state: 'detached' });
}

test('a refused scan can be repeated, and an expired grant asks for a new one', async () => {
  await openMyFiles();
  await qrCode().waitFor();
  await audit('drive authorization');
  await phone('scan');
  await phone('refuse');
  await shown('授权已取消（你在授权页点了取消）');
  // Set before the new scan, so that the grant obtained there lasts one second.
  control.drive.auth.tokenSeconds = 1;
  await button('重新扫码').click();
  await grant();
  await expect
    .poll(
      async () => {
        // Opens the page again in each round until the expiry shows, since a page left alone may
        // not ask the drive again.
        if (!(await page.getByText('云空间授权已过期').isVisible())) await openMyFiles();
        return page.getByText('云空间授权已过期').isVisible();
      },
      { timeout: 20_000, interval: 500 },
    )
    .toBe(true);
  // Without this the next grant would run out as quickly.
  control.drive.auth.tokenSeconds = 3600;
  await button('扫码授权').click();
  await grant();
  await button('私人.txt').waitFor();
  const log = await computer.log();
  expect(log).not.toContain('drive-device-');
  expect(log).not.toContain(computer.development.cloud.driveEnv.CLOUD_DRIVE_CLIENT_SECRET);
});

test('without a grant, a task that has a file of the drive goes on, and nobody has to scan', async () => {
  await chooseForRow('私人.txt', '添加到任务');
  await ask(page, '看看');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await openMyFiles();
  await button('退出云空间').click();
  await page.getByRole('link', { name: /看看/ }).click();
  for (const question of ['继续', '再继续']) {
    await ask(page, question);
    // The headline may still say 已完成 from the answer before, so the new question has to be there
    // first.
    await page.getByTestId('chat-user').last().getByText(question, { exact: true }).waitFor();
    await headline(page).filter({ hasText: '已完成' }).waitFor();
  }
  expect(await qrCode().count()).toBe(0);
  await openMyFiles();
  await grant();
});

test('the grant survives a restart, but is not passed to the next user', async () => {
  await restartApp();
  await openMyFiles();
  await button('私人.txt').waitFor();
  await page.getByRole('button', { name: '新建任务' }).click();
  await switchUser('other');
  await openMyFiles();
  await qrCode().waitFor();
  expect(await page.getByText('私人.txt').count()).toBe(0);
});
