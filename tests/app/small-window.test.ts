/*
 * Checks the layout at the smallest window size, where the composer, the dock, the task panel and
 * the dialogs compete for room. Most checks compare boxes or ask the browser which element lies at
 * a point, since an element can be in the document and still be covered or cut off. The tests
 * share one page and run in order: those that change the size set it back, and a task left waiting
 * by one is used or stopped by a later one.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Locator } from 'playwright-core';
import { beforeAll, expect, test, vi } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { pptxOf, textShape } from '../previews/slide-fixtures.ts';
import { startCloudTask } from '../support/cloud-tasks.ts';
import { computer, control, page, setUpJourney } from '../support/journey.ts';
import { approve, ask, connectWordCount, headline, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

setUpJourney({
  async prepare() {
    control.isMember = false;
    // Six packages make the membership dialog taller than the window, so the last test has
    // something to scroll.
    control.packages = Array.from({ length: 6 }, () => ({ privilegeStatus: 'Active', total: 1000, remaining: 250 }));
  },
});

/** The smallest size of the window. */
const SIZE = { width: 1100, height: 650 };

const button = (name: string) => page.getByRole('button', { name, exact: true });
const composer = () => page.getByTestId('composer');
/**
 * An element that is not shown has no box, so callers wait for it first or call this inside a
 * poll.
 */
const boxOf = async (element: Locator) => (await element.boundingBox())!;

// Registered after setUpJourney(), so the page exists by the time this runs.
beforeAll(() => page.setViewportSize(SIZE));

/** Returns the controls whose centre belongs to something else. */
const coveredIn = (area: Locator) =>
  area.evaluate((element) =>
    [...element.querySelectorAll('button')]
      .filter((control) => {
        // An icon inside the button may be the topmost element at the centre, hence contains()
        // rather than a comparison. A centre outside the window yields null, which no button
        // contains, so such a button is reported too.
        const { left, top, width, height } = control.getBoundingClientRect();
        return !control.contains(document.elementFromPoint(left + width / 2, top + height / 2));
      })
      .map(({ ariaLabel, textContent }) => ariaLabel || textContent),
  );

test('beside the dock, a long project name leaves the permissions and the model apart', async () => {
  const name = '二〇二六年华东大区年度经营分析';
  const folder = join(computer.dir, name);
  await mkdir(folder);
  await page.evaluate(([label, path]) => zarn.workspaces.create(label, path), [name, folder] as const);
  // The project was created through the bridge, behind the page's back. The reload makes the page
  // list it.
  await page.reload();
  await button('新建任务').click();
  await page.getByTestId('composer-workspace').click();
  await page.getByRole('menuitem', { name, exact: true }).click();
  await startTask(page, '你好');
  await button('展开工作区').click();
  await page.getByTestId('composer-folder').filter({ hasText: name }).waitFor();
  for (const width of [SIZE.width, 1280, 1440]) {
    await page.setViewportSize({ ...SIZE, width });
    // The composer shortens the name after it has seen its new width.
    const gap = async () => {
      // The free space between the two controls. With the permissions at x 300 and 120 wide and
      // the model at 410, it is 410 - 300 - 120 = -10, an overlap.
      const permissions = await boxOf(page.getByTestId('composer-permission'));
      return (await boxOf(page.getByTestId('composer-model'))).x - permissions.x - permissions.width;
    };
    await expect.poll(gap, { message: `${width} pixels` }).toBeGreaterThanOrEqual(0);
  }
  // The tests that follow expect the smallest size.
  await page.setViewportSize(SIZE);
});

test('beside the task panel and the dock, every button of the composer can be clicked', async () => {
  await connectWordCount(page);
  await page.getByRole('navigation', { name: '页面' }).getByRole('link', { name: '专家' }).click();
  await button('召唤 文字编辑').click();
  await button('开始对话 文字编辑').click();
  // The expert adds one more control to the composer, which makes its row harder to fit.
  await page.getByTestId('composer-expert').filter({ hasText: '文字编辑' }).waitFor();

  await startTask(page, '写文件：季度总结.md');
  await page.getByTestId('approval-card').waitFor();
  await button('任务面板').click();
  await button('展开工作区').click();
  // The card has to begin below the upper edge of the list. A smaller y would mean that its title
  // or file name has scrolled out of view.
  const top = (await boxOf(page.getByTestId('chat-list'))).y;
  for (const text of ['允许写入文件吗？', '季度总结.md']) {
    const shown = page.getByTestId('approval-card').getByText(text, { exact: true });
    await expect.poll(async () => (await boxOf(shown)).y, { message: text }).toBeGreaterThanOrEqual(top);
  }
  // Text typed while the task waits brings up the button for the queue, so the check covers the
  // composer at its fullest.
  await composer().getByRole('textbox').fill('再补充一点');
  await button('加入队列').waitFor();
  expect(await coveredIn(composer())).toEqual([]);
});

test('the beginning of a command and the first answer are in view, however little room is left', async () => {
  // The repeated part makes the command far longer than the card can show, so the card must choose
  // which end stays visible.
  await startTask(page, `运行 \`rm -rf 合同 && ${'python3 scripts/export.py --columns 省份,客户 && '.repeat(12)}ls\``);
  const card = page.getByTestId('approval-card');
  await card.waitFor();
  // Two waiting messages and a draft of five lines make the composer area taller and leave the
  // card less room.
  for (const text of ['然后写总结', '再发给王经理']) await ask(page, text);
  await composer().getByRole('textbox').fill('一\n二\n三\n四\n五');
  const hidden = () =>
    card.evaluate((element) => {
      // Covers the first six characters of the command, "rm -rf", because the whole block is too
      // long to be in view. A range has a box of its own, and its text names the missing part if
      // the check fails.
      const line = document.createRange();
      line.setStart(element.querySelector('pre > div')!.firstChild!, 0);
      line.setEnd(line.startContainer, 6);
      const option = element.querySelector('[data-hitl-option]')!;
      return [element.querySelector('h2')!, line, option].flatMap((part) => {
        const { left, top, bottom } = part.getBoundingClientRect();
        // A part counts as seen if the card is the topmost thing just inside its upper and its
        // lower edge. For a line from 100 to 120, the points are at 102 and 118. A part half
        // hidden by the composer or beyond the window fails at one of them.
        const isSeen = [top + 2, bottom - 2].every((y) => element.contains(document.elementFromPoint(left + 5, y)));
        return isSeen ? [] : [part.toString()];
      });
    });
  // The last ones are screens of 1080 and 768 lines that Windows enlarges to 250 % and 150 %.
  for (const size of [SIZE, { width: 1366, height: 690 }, { width: 768, height: 432 }, { width: 910, height: 432 }]) {
    await page.setViewportSize(size);
    await expect.poll(hidden, { message: `${size.width} x ${size.height}` }).toEqual([]);
  }
  await page.setViewportSize(SIZE);
});

test('a message appears above the composer', async () => {
  // The task of the test before still waits for approval, so these eleven messages pile up behind
  // it until a toast appears.
  for (let index = 0; index <= 10; index += 1) await ask(page, `第 ${index} 条`);
  const toast = await boxOf(page.getByTestId('toast'));
  expect(toast.y + toast.height).toBeLessThan((await boxOf(composer())).y);
});

test('the file tree gives way to a slide, and comes back', async () => {
  // Ends the waiting task, which would otherwise hold up the one started next.
  await button('停止').click();
  await startTask(page, '写文件：季度总结.md');
  await approve(page);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  // The title of the card holds the full path of the file. Its folder is where the agent works, so
  // a presentation written there shows up in the file tree.
  const folder = dirname((await page.getByTestId('file-card').getAttribute('title'))!);
  await writeFile(join(folder, '汇报.pptx'), pptxOf([textShape('第一页', [80, 60, 1120, 120])]));
  await button('展开工作区').click();
  await button('工作空间文件').click();
  await button('汇报.pptx').click();
  const slide = page.locator('.zarn-pptx-slide');
  await slide.getByText('第一页').waitFor();
  const { x, width } = await boxOf(slide);
  // The slide must be wide enough to read and end within the window. Beside an open tree it could
  // not have both.
  expect(width).toBeGreaterThan(250);
  expect(x + width).toBeLessThan(SIZE.width);
  await button('返回文件列表').click();
  await button('汇报.pptx').waitFor();
});

test('beside the task panel and the dock, each of two files of one name shows its name', async () => {
  await startCloudTask(page, '云端同名');
  const names = page.getByTestId('file-card').getByText('调研报告.md');
  // The text in the dock shows that the second card opens the second file, although both have the
  // same name.
  await names.nth(1).click();
  await page.getByTestId('workspace-dock').getByText('另一份调研报告').waitFor();
  await button('任务面板').click();
  await page.getByText(/^产物（/).waitFor();
  // A text wider than its box has been cut off, so false for both means that each name is shown
  // whole.
  expect(await names.evaluateAll((all) => all.map((name) => name.scrollWidth > name.clientWidth))).toEqual([
    false,
    false,
  ]);
});

test('versions of a file that differ at the end of their names look different everywhere', async () => {
  // The names share a long beginning and differ in the last few characters, so shortening them at
  // the end would make them look alike.
  const versions = ['领导审阅版.md', '对外发布版.md'].map(
    (end) => `关于2026年第四季度华东区域销售情况的汇总报告-${end}`,
  );
  for (const name of versions) {
    // The first file starts a task and the second is asked for within it, so both cards stand in
    // one conversation.
    await (name === versions[0] ? startTask : ask)(page, `写文件：${name}`);
    await approve(page);
    await page.getByTestId('file-card').getByText(name).waitFor();
    await headline(page).filter({ hasText: '已完成' }).waitFor();
  }
  async function expectDifferent(area: Locator): Promise<void> {
    // A list may still be replaced by the one that fits what was typed.
    await vi.waitFor(async () => {
      // The pictures are compared because the text in the document differs even where both are cut
      // to the same visible letters. Equal bytes mean that a reader could not tell them apart.
      const pictures = versions.map((name) => area.getByText(name, { exact: true }).first().screenshot());
      const [first, second] = await Promise.all(pictures);
      expect(first!.equals(second!)).toBe(false);
    });
  }
  const dock = page.getByTestId('workspace-dock');
  await expectDifferent(page.getByTestId('chat-page'));
  for (const name of versions) await page.getByTestId('file-card').getByText(name).click();
  await expectDifferent(dock.getByRole('tab'));
  await button('新建标签页').click();
  await button('工作空间文件').click();
  await expectDifferent(page.getByTestId('project-tree'));

  for (const name of versions) {
    // Moves the caret behind the mention already inserted, so the second is added and does not
    // split the first. The typed part occurs in both names, so the list offers both.
    await composer().getByRole('textbox').press('Control+End');
    await page.keyboard.type('@汇总报告');
    const options = page.getByRole('option');
    if (name === versions[0]) await expectDifferent(options);
    await options.filter({ hasText: name }).click();
  }
  await expectDifferent(composer().getByRole('textbox'));
});

test('the close button of the settings never lies over a switch', async () => {
  await button('设置').click();
  const dialog = page.getByRole('dialog', { name: '设置' });
  await dialog.getByRole('button', { name: '本机' }).click();
  const title = dialog.getByRole('heading', { name: '本机' });
  // The box is measured before and after scrolling to the last row. Equal values prove that the
  // heading does not move with the content.
  const before = await boxOf(title);
  const lastRow = dialog.getByText('数据文件夹');
  await lastRow.scrollIntoViewIfNeeded();
  expect(await boxOf(title)).toEqual(before);
  // Closes the settings, which would otherwise cover the account button that the next test clicks.
  await page.keyboard.press('Escape');
});

test('the title and close button of the membership stay while its packages scroll', async () => {
  await page.getByRole('button', { name: /^账号：/ }).click();
  await page.getByRole('menuitem', { name: '会员与点数' }).click();
  const dialog = page.getByRole('dialog', { name: '会员与点数' });
  // Waits for the last package, so the dialog has its full height before the heading is measured.
  await dialog.getByText('已使用 750/1,000').last().waitFor();
  const title = dialog.getByRole('heading', { name: '会员与点数' });
  const before = await boxOf(title);
  await dialog.getByRole('button', { name: '查看全部' }).scrollIntoViewIfNeeded();
  expect(await boxOf(title)).toEqual(before);
});
