import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { page, setUpJourney } from '../support/journey.ts';

declare const zarn: ZarnApi;

setUpJourney();

const button = (name: string) => page.getByRole('button', { name, exact: true });
const menuItem = (name: string) => page.getByRole('menuitem', { name });
const dialog = (name: string) => page.getByRole('dialog', { name });

test('a double-click on what opens a dialog or a menu leaves it open', async () => {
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
  await page.reload();
  await page.getByTestId('composer-workspace').click();
  await page.getByRole('menuitem', { name: '工作', exact: true }).click();
  await page.getByTestId('composer-workspace').click();
  await menuItem('从列表移除').dblclick();
  await dialog('移除工作空间').getByRole('button', { name: '取消' }).click();
  expect((await page.evaluate(() => zarn.workspaces.list())).map(({ name }) => name)).toContain('工作');

  await page.getByTestId('composer-permission').press('Enter');
  await menuItem('完全访问').focus();
  for (let count = 0; count < 5; count += 1) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await dialog('允许完全访问？').getByRole('button', { name: '取消' }).click();
});
