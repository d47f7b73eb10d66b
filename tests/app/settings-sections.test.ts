/*
 * Walks through the sections of the settings on one page, using the visible controls, and compares
 * some results with what the bridge reports. The tests build on each other: the first opens the
 * settings, which stay open until the last one reloads the page, and the input left by one test is
 * still in the form for the next. The account figures come from the package that prepare() gives
 * the test services.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { audit } from '../support/audit.ts';
import { computer, control, fakeProgram, page, setUpJourney } from '../support/journey.ts';
import { headline, startTask } from '../support/person.ts';

/**
 * This exists in the page and not in the test process, so it may be used only inside
 * page.evaluate().
 */
declare const zarn: ZarnApi;

setUpJourney({
  async prepare() {
    const compensation = { compensationTitle: '服务补偿', compensationDescription: '因服务中断赠送' };
    control.isMember = false;
    control.packages = [
      { privilegeStatus: 'Active', total: 1000, remaining: 250, startTime: '20290102', ...compensation },
    ];
    await fakeProgram('zenity');
  },
});

const button = (name: string) => page.getByRole('button', { name, exact: true });

test('the account section shows the points and what they were spent on', async () => {
  await startTask(page, '季度总结怎么写');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await button('设置').click();
  await button('账号').click();
  const account = page.getByRole('region', { name: '账号' });
  await account.getByText('已使用 750/1,000 剩余 25%').waitFor();
  await account.getByText('开始日期: 2029-01-02').waitFor();
  await account.getByRole('button', { name: '服务补偿：因服务中断赠送' }).hover();
  await page.getByRole('tooltip').waitFor();
  await audit('compensation tip');
  await account.getByText('季度总结怎么写').waitFor();
  await button('查看全部').click();
  const records = page.getByRole('dialog', { name: '点数明细' });
  await records.getByText('季度总结怎么写').waitFor();
  await page.keyboard.press('Escape');
  await records.waitFor({ state: 'detached' });
  // Escape must close only the upper dialog. The account section beneath it stays open, and the
  // next tests need it.
  expect(await account.isVisible()).toBe(true);
});

test('the memory is edited, switched off and reset', async () => {
  await button('个人记忆').click();
  await button('编辑').click();
  await page.getByRole('textbox', { name: '告诉助手要记住或忘记什么' }).fill('喜欢简短的回答');
  await page.keyboard.press('Enter');
  await page.getByText('- 喜欢简短的回答').waitFor();
  await page.getByText(/B · 编辑于 \d{4}-\d\d-\d\d \d\d:\d\d/).waitFor();
  await page.getByRole('switch', { name: '启用记忆' }).click();
  await page.getByText('记忆已关闭').waitFor();
  await button('重置').click();
  await button('确认重置').click();
  await page.getByText('记忆已重置').waitFor();
  await page.getByText('还没有记忆').waitFor();
  // Resetting removes what was remembered but does not switch the memory on again.
  expect(await page.evaluate(() => zarn.memory.getSettings())).toEqual({ enabled: false });
});

test('unsaved input is pointed out, and survives a visit to another section and each way to close the settings', async () => {
  const unsaved = page.getByText('更改尚未生效');
  await button('模型服务').click();
  await page.getByText('自定义', { exact: true }).click();
  await unsaved.waitFor();
  // Going back to the choice that is in use takes the notice away, so it depends on a difference
  // from the saved state and not on a click having happened.
  await page.getByText('账号自带', { exact: true }).click();
  await unsaved.waitFor({ state: 'detached' });
  await page.getByText('自定义', { exact: true }).click();
  await page.getByLabel('接口地址').fill('https://model.example/v1');
  // Three ways out: the key, a click in the corner outside the dialog, and the close button. Each
  // is tried from another section, so the question must appear although the unsaved form is out of
  // sight, and going on must lead back to it with the address intact.
  for (const close of [
    () => page.keyboard.press('Escape'),
    () => page.mouse.click(5, 5),
    () => button('关闭').click(),
  ]) {
    await button('网络').click();
    await close();
    await button('继续填写').click();
    expect(await page.getByLabel('接口地址').inputValue()).toBe('https://model.example/v1');
  }
  await unsaved.waitFor();
});

test('a refused model service leaves the models of the one in use', async () => {
  const getDefault = () => page.evaluate(() => zarn.models.getDefault());
  // Read before the attempt, so the last line can show that the refused save changed nothing. The
  // custom service chosen in the test before is still in the form, without a key.
  const former = await getDefault();
  await button('模型服务').click();
  await page.getByLabel('默认模型').fill('my-model');
  await button('保存').click();
  await page.getByText('必须填写 API Key').waitFor();
  expect(await getDefault()).toBe(former);
});

test('the phone switch is saved, and a refused folder is not shown as chosen', async ({ skip }) => {
  // The folder dialog is replaced by a fake zenity, which is a program of Linux desktops.
  skip(process.platform !== 'linux');
  await button('本机').click();
  const isPhoneAllowed = () => page.evaluate(() => zarn.channel.getMobileConnect());
  // The switch is compared with its former state, so the test holds whichever way it stood.
  const wasAllowed = await isPhoneAllowed();
  await page.getByRole('switch', { name: '允许手机连接' }).click();
  await expect.poll(isPhoneAllowed).toBe(!wasAllowed);

  const folder = join(computer.dir, '产物');
  // zenity prints the chosen path, so a script that echoes one acts as a user who picks that
  // folder.
  await fakeProgram('zenity', `echo '${folder}'`);
  await button('更改').click();
  await page.getByText(folder).waitFor();
  await fakeProgram('zenity', 'echo /');
  await button('更改').click();
  await page.getByRole('alert').waitFor();
  // After the refusal of "/", the page and the bridge must both still give the folder chosen
  // before.
  await page.getByText(folder).waitFor();
  expect(await page.evaluate(() => zarn.workspaces.getDefaultRoot())).toBe(folder);
});

test('theme, text size and language apply at once and after a reload', async () => {
  await button('偏好').click();
  // The language comes last because the first two choices are found by their Chinese labels, which
  // the switch to English replaces.
  for (const choice of ['深色', '大', 'English']) await page.getByText(choice, { exact: true }).click();
  await page.getByRole('region', { name: 'Preferences' }).waitFor();
  const appearance = () =>
    page.evaluate(() => {
      const { dataset, lang, style } = document.documentElement;
      return [dataset.theme, lang, style.getPropertyValue('--root-font-scale')];
    });
  expect(await appearance()).toEqual(['dark', 'en-US', '1.12']);
  // The reload drops what the page held in memory, so the same three values afterwards must have
  // been stored.
  await page.reload();
  await button('设置').click();
  await page.getByRole('region', { name: 'Preferences' }).waitFor();
  expect(await appearance()).toEqual(['dark', 'en-US', '1.12']);
});
