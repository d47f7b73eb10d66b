import type { Locator, Page } from 'playwright-core';

/** The slide editor in the front tab. */
export function slideEditor(page: Page) {
  const pane = page.locator('[data-editor-pane]').filter({ visible: true });
  const stage = pane.getByRole('application', { name: '幻灯片画布' });
  const panel = pane.getByTestId('slide-panel');
  const state = pane.getByTestId('editor-save-state');
  const elements = stage.locator('[id^="editable-element-"]');
  return {
    pane,
    stage,
    panel,
    state,
    dialog: page.getByRole('dialog', { name: '保存演示文稿' }),
    notes: pane.getByLabel('演讲者备注'),
    element: (text: string | RegExp) => elements.filter({ hasText: text }),
    ofType: (type: string) => elements.and(page.locator(`[data-type="${type}"]`)),
    field: (label: string) => panel.getByLabel(label, { exact: true }),
    button: (name: string) => pane.getByRole('button', { name, exact: true }),
    thumbnail: (number: number) => pane.getByRole('button', { name: `第 ${number} 页` }),
    showTab: (name: string) => panel.getByRole('tab', { name }).click(),
    async clearSelection() {
      // The text being typed, the selected cells, and the element.
      for (let level = 0; level < 3; level += 1) await stage.press('Escape');
    },
    /** Types at the end of the element's text. */
    async append(element: Locator, text: string) {
      await element.dispatchEvent('dblclick');
      await stage.getByRole('textbox').waitFor();
      await page.keyboard.insertText(text);
      await page.keyboard.press('Escape');
    },
    async save() {
      await state.getByText('未保存').waitFor();
      await pane.getByRole('button', { name: '保存', exact: true }).click();
      await state.getByText('已保存').waitFor();
    },
  };
}
