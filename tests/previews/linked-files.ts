import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import { approve, headline, startTask, taskFolder } from '../support/person.ts';

const INDEX = '目录.md';

/** Opens files in the dock as a user would: through a link in a Markdown file that the agent wrote. */
export class LinkedFiles {
  readonly folder: string;
  /** The preview in the front tab. */
  readonly preview: Locator;
  readonly #page: Page;

  private constructor(page: Page, folder: string) {
    this.#page = page;
    this.folder = folder;
    this.preview = page.getByTestId('file-preview').filter({ visible: true });
  }

  static async start(page: Page): Promise<LinkedFiles> {
    await startTask(page, `写文件：${INDEX}`);
    await approve(page);
    await headline(page).filter({ hasText: '已完成' }).waitFor();
    await page.getByTestId('file-card').first().click();
    await page.getByTestId('file-preview').getByRole('heading', { name: '工作总结' }).waitFor();
    return new LinkedFiles(page, await taskFolder(page));
  }

  async write(name: string, content: string | Uint8Array): Promise<void> {
    await mkdir(dirname(join(this.folder, name)), { recursive: true });
    await writeFile(join(this.folder, name), content);
  }

  /** Writes the file until `result` appears, since a new tab starts watching its file only after a moment. */
  async rewrite(name: string, content: string | Uint8Array, result: Locator): Promise<void> {
    for (let timeout = 1000; ; timeout *= 2) {
      await this.write(name, content);
      try {
        return await result.waitFor({ timeout });
      } catch (error) {
        if (timeout > 10_000) throw error;
      }
    }
  }

  /** Closes the other tabs and returns a link to the file. */
  async linkTo(name: string): Promise<Locator> {
    const others = this.#page.getByRole('tab').filter({ hasNotText: INDEX });
    // Counted anew each time, because a workbook's sheet tabs close with it.
    while ((await others.count()) > 0) await others.first().click({ button: 'middle' });
    // A test that has failed may leave changes, and the question about them would hold up all tests after it.
    const discard = this.#page.getByRole('button', { name: '不保存', exact: true });
    if (await discard.isVisible()) await discard.click();
    const link = this.preview.getByRole('link', { name: `打开 ${name}`, exact: true });
    await this.rewrite(INDEX, `[打开 ${name}](<${name}>)`, link);
    return link;
  }

  async open(name: string, content?: string | Uint8Array): Promise<void> {
    if (content !== undefined) await this.write(name, content);
    await (await this.linkTo(name)).click();
    await this.#page.getByRole('tab', { name: name.split('/').at(-1), selected: true }).waitFor();
  }
}

/** Presses Ctrl+C and returns what arrives as text. */
export async function copiedText(page: Page): Promise<string> {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.evaluate(() => navigator.clipboard.writeText(''));
  await page.keyboard.press('Control+c');
  const read = () => page.evaluate(() => navigator.clipboard.readText());
  await expect.poll(read).not.toBe('');
  return read();
}

/** Drags from one cell to another, given as row and column, and returns what is copied then. */
export async function copiedCells(page: Page, from: [number, number], to: [number, number]): Promise<string> {
  const boxOf = async ([row, column]: [number, number]) =>
    (await page.locator(`[aria-rowindex="${row}"][aria-colindex="${column}"]`).boundingBox())!;
  const [start, end] = [await boxOf(from), await boxOf(to)];
  await page.mouse.move(start.x + start.width - 4, start.y + start.height / 2);
  await page.mouse.down();
  await page.mouse.move(end.x + 4, end.y + end.height / 2, { steps: 4 });
  await page.mouse.up();
  return copiedText(page);
}
