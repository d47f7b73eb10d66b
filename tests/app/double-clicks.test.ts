/*
 * Checks how the interface takes clicks that follow each other faster than a person decides. Where
 * the first click opens or changes something, the further ones must not act on what now lies under
 * the pointer; on switches, boxes and rows of buttons, each has to count. `clickQuickly` produces
 * the clicks at one fixed point, and the tests compare the state before and after. All share one
 * app, so the cases that open a dialog close it again for the next.
 */
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { lengthenClickGuards } from '../support/click-guards.ts';
import { page, setUpJourney } from '../support/journey.ts';
import { headline, startTask } from '../support/person.ts';

/**
 * Exists in the page and not in the test process, so it can be used only inside `page.evaluate`.
 */
declare const zarn: ZarnApi;

setUpJourney();

/**
 * Exact, because a name such as 关闭 is also the beginning of others, such as 关闭 新建标签页.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const menuItem = (name: string) => page.getByRole('menuitem', { name });
const dialog = (name: string) => page.getByRole('dialog', { name });

/** Clicks as a browser counts it: after the third click, it begins again. */
async function clickQuickly(target: Locator, counts = [1, 2, 3, 1]): Promise<void> {
  // Measured once. If the target moves or disappears after the first click, the others land on
  // whatever has taken its place, which is what the tests are about.
  const { x, y, width, height } = (await target.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  for (const clickCount of counts) {
    await page.mouse.down({ clickCount });
    await page.mouse.up({ clickCount });
  }
}

test('a double-click on what opens a dialog or a menu leaves it open', async () => {
  // The second click arrives when the dialog may already be open, and must not count as a click
  // beside it.
  await button('设置').dblclick();
  await dialog('设置').getByRole('button', { name: '关闭', exact: true }).click();
  await page.getByRole('button', { name: /^账号：/ }).dblclick();
  await menuItem('会员与点数').dblclick();
  await dialog('会员').getByRole('button', { name: '关闭' }).dblclick();
  // Outside the dialog, where the search button is.
  await page.getByRole('button', { name: /^搜索/ }).dblclick();
  await dialog('搜索').getByRole('textbox').fill('周报');
});

test('neither a double-click nor a held key answers the question that it has opened', async () => {
  await page.evaluate(() => zarn.workspaces.create('工作'));
  // The workspace was created through the bridge, so the page is loaded anew to list it.
  await page.reload();
  await page.getByTestId('composer-workspace').click();
  await page.getByRole('menuitem', { name: '工作', exact: true }).click();
  await page.getByTestId('composer-workspace').click();
  await menuItem('从列表移除').dblclick();
  await dialog('移除工作空间').getByRole('button', { name: '取消' }).click();
  // The second click must not have confirmed the removal. After the cancel the workspace is still
  // listed.
  expect((await page.evaluate(() => zarn.workspaces.list())).map(({ name }) => name)).toContain('工作');

  await page.getByTestId('composer-permission').press('Enter');
  await menuItem('完全访问').focus();
  // Repeated `down` without `up` is sent as the key's auto-repeat. The first press chooses the
  // menu item, and the four repeats must not answer the question it opens.
  for (let count = 0; count < 5; count += 1) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await dialog('允许完全访问？').getByRole('button', { name: '取消' }).click();
});

test('quick clicks on the same switch, box or row of buttons all count', async () => {
  await startTask(page, '列出文件');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  const before = await headline(page).getAttribute('aria-expanded');
  await headline(page).dblclick();
  // Two clicks toggle twice, so the headline ends as it began. If one were swallowed, the value
  // would differ.
  expect(await headline(page).getAttribute('aria-expanded')).toBe(before);

  await button('展开工作区').click();
  for (let count = 0; count < 4; count += 1) await button('新建标签页').click();
  const tabs = page.getByTestId('workspace-dock').getByRole('tab');
  const count = await tabs.count();
  const { x, y } = (await page
    .getByRole('button', { name: /^关闭 新建标签页/ })
    .first()
    .boundingBox())!;
  // Three clicks at one point. After each closed tab the next close button moves under the
  // pointer, so three tabs go. The four opened above make sure there are enough.
  await page.mouse.click(x + 4, y + 4, { clickCount: 3 });
  await expect.poll(() => tabs.count()).toBe(count - 3);

  await page.getByRole('button', { name: /^账号：/ }).click();
  await menuItem('退出登录').click();
  const box = dialog('退出登录').getByRole('checkbox');
  const isChecked = await box.isChecked();
  // Clicking the label toggles the box, so two clicks give back the first state.
  await dialog('退出登录').locator('label').dblclick();
  expect(await box.isChecked()).toBe(isChecked);
  // Cancelled, as the tests that follow need the user signed in.
  await dialog('退出登录').getByRole('button', { name: '取消' }).click();
});

test.each<[string, () => Promise<void>]>([
  [
    'close a dialog, also beside its button',
    async () => {
      // Covers the time that the wait for the dialog takes, so that the click beside it still
      // counts as one that follows the opening. Restored before the dialog is closed in the usual
      // way.
      const restoreGuards = await lengthenClickGuards();
      await clickQuickly(button('搜索'));
      await dialog('搜索').waitFor();
      await page.mouse.click(1300, 850);
      await restoreGuards();
      // Can be filled only if the click beside the dialog has not closed it.
      await dialog('搜索').getByRole('textbox').fill('周报');
      await dialog('搜索').getByRole('button', { name: '关闭', exact: true }).click();
    },
  ],
  [
    'answer the next question',
    async () => {
      await startTask(page, '提问');
      const card = page.getByTestId('ask-user-card');
      await clickQuickly(card.getByRole('button', { name: /表格/ }));
      await card.getByText('2 / 3').waitFor();
      // Four clicks, but the card stands at question 2 of 3 with no option pressed: the first
      // click answered, and the rest were dropped.
      expect(await card.locator('[aria-pressed="true"]').count()).toBe(0);
    },
  ],
  [
    'remove the domain that was added',
    async () => {
      await button('设置').click();
      await button('安全中心').click();
      await page.getByRole('switch', { name: '沙箱' }).click();
      await page.getByRole('textbox', { name: '允许访问的域名' }).fill('a.example');
      await clickQuickly(button('添加').first());
      // The first click adds the domain, and the three others must not remove it again.
      expect(await page.getByRole('list', { name: '允许访问的域名' }).innerText()).toBe('a.example');
      await dialog('设置').getByRole('button', { name: '关闭', exact: true }).click();
    },
  ],
  [
    'open more than one tab',
    async () => {
      await button('展开工作区').click();
      const tabs = page.getByTestId('workspace-dock').getByRole('tab');
      // The strip is full, so the button stays where it is.
      for (let count = 0; count < 8; count += 1) await button('新建标签页').click();
      const count = await tabs.count();
      await clickQuickly(button('新建标签页'));
      // Four clicks open one tab, so with 9 tabs before there would be 10 and not 13.
      expect(await tabs.count()).toBe(count + 1);
    },
  ],
])('further quick clicks do not %s', async (_name, act) => {
  await startTask(page, '你好');
  await act();
});

test('quick clicks remove one domain each, and nothing else', async () => {
  await button('设置').click();
  await button('安全中心').click();
  // `check` and not `click`, because an earlier case has already clicked this switch and a toggle
  // could turn it off.
  await page.getByRole('switch', { name: '沙箱' }).check();
  const list = (name: string) => page.getByRole('list', { name });
  for (const name of ['允许访问的域名', '禁止访问的域名'])
    for (const domain of ['a.example', 'bb.example', 'ccc.example']) {
      await page.getByRole('textbox', { name }).fill(domain);
      await page.keyboard.press('Enter');
    }
  const remove = list('允许访问的域名').getByRole('button').first();
  // Two clicks remove a.example and bb.example, although the names differ in length. ccc.example
  // stays.
  await clickQuickly(remove, [1, 2]);
  expect(await list('允许访问的域名').innerText()).toBe('ccc.example');
  // The first click removes the last allowed domain, and its list goes away. The two others may
  // then fall on the list of forbidden domains, which must keep its three.
  await clickQuickly(remove, [1, 2, 3]);
  await list('允许访问的域名').waitFor({ state: 'detached' });
  expect(await list('禁止访问的域名').getByRole('listitem').count()).toBe(3);
  await dialog('设置').getByRole('button', { name: '关闭', exact: true }).click();
  await page.getByText('沙箱设置的更改还没有保存').waitFor();
});

test('quick clicks on the mode all count', async () => {
  await button('新建任务').click();
  // As with more categories, which fill the width and leave the button in its place.
  await page.addStyleTag({ content: '[aria-label="快捷指令"] { width: 100% }' });
  await clickQuickly(button('切换到代码模式'), [1, 2]);
  await button('切换到办公模式').waitFor();
});
