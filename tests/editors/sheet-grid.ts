import type { Page } from 'playwright-core';

/** The sheet editor in the front tab. Its cells are drawn on a canvas, so they are reached through its name box. */
export function sheetEditor(page: Page) {
  const pane = page.locator('[data-editor-pane]').filter({ visible: true });
  const nameBox = pane.locator('[data-u-comp="defined-name"] input');
  const canvas = pane.locator('canvas[id^="univer-sheet-main-canvas"]');

  async function select(address: string): Promise<void> {
    await nameBox.click();
    await nameBox.fill(address);
    await nameBox.press('Enter');
    await page.waitForFunction(() => document.activeElement?.hasAttribute('contenteditable'));
  }

  return {
    pane,
    nameBox,
    canvas,
    select,
    state: (text: '未保存' | '已保存') => pane.getByTestId('editor-save-state').getByText(text),
    async ready(): Promise<void> {
      await canvas.waitFor();
      await pane.getByText('加载中…').waitFor({ state: 'detached' });
      await nameBox.click({ trial: true });
    },
    async type(address: string, text: string): Promise<void> {
      await select(address);
      await page.keyboard.type(text);
      await page.keyboard.press('Enter');
    },
  };
}

/** Takes effect at the next start. */
export async function switchOnSheetEditor(page: Page): Promise<void> {
  await page.getByRole('button', { name: '设置', exact: true }).click();
  await page.getByRole('button', { name: '工作区插件', exact: true }).click();
  await page.getByRole('switch', { name: '表格编辑器', checked: false }).click();
}
