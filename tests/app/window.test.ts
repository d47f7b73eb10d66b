/*
 * Checks where the window replaces or suppresses what the system or browser would do: file
 * dialogs, context menu, shortcuts, zoom, link addresses and the clipboard prompt. The tests share
 * one window. Several start a call in the page without awaiting it, act on the window and only
 * then await the result.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { computer, fakeProgram, page, setUpJourney } from '../support/journey.ts';
import { startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

// A shell reports 127 for a command that it cannot find, so the system's dialog program appears to
// be missing.
setUpJourney({ prepare: () => fakeProgram('zenity', 'exit 127') });

test.runIf(process.platform === 'linux')('without a system dialog, the window picks folders and files', async () => {
  const folder = join(computer.dir, '资料', '季度');
  await mkdir(folder, { recursive: true });
  for (const name of ['一月.txt', '二月.txt']) await writeFile(join(folder, name), name);
  const picker = page.getByRole('dialog', { name: /选择文件/ });
  const press = (name: string) => picker.getByRole('button', { name }).click();
  const goTo = async (path: string) => {
    await picker.getByRole('textbox', { name: '路径' }).fill(path);
    await page.keyboard.press('Enter');
  };

  await page.getByTestId('composer-workspace').click();
  await page.getByRole('menuitem', { name: '选择本地文件夹' }).click();
  // This folder does not exist, but its parent does. Going up therefore leads to `资料`, where `季度`
  // can be opened.
  await goTo(join(computer.dir, '资料', '没有'));
  await picker.getByText('文件或文件夹不存在').waitFor();
  await press('上一级');
  await press('季度');
  await press('选择此文件夹');
  await page.getByRole('button', { name: '工作空间：季度' }).waitFor();

  // Resolves only when the picker is confirmed. Awaiting it here would block the test before it
  // could press anything.
  const picked = page.evaluate(() => zarn.files.select());
  await goTo(folder);
  // The last name is the confirming button, whose label counts the selected files.
  for (const name of ['一月.txt', '二月.txt', '选择 2 个文件']) await press(name);
  expect((await picked).map(({ path }) => path)).toEqual([join(folder, '一月.txt'), join(folder, '二月.txt')]);

  const typed = page.evaluate(() => zarn.files.select());
  // Entering the path of a file selects that file, so the button then counts one.
  await goTo(join(folder, '二月.txt'));
  await press('选择 1 个文件');
  expect((await typed).map(({ path }) => path)).toEqual([join(folder, '二月.txt')]);

  const cancelled = page.evaluate(() => zarn.files.selectDirectory());
  await press('取消');
  expect(await cancelled).toBeNull();
});

test('the page sees a right-click or shortcut first, and the browser never does', async () => {
  // Sends four events twice, the second time with a page listener that stops them, which gives the
  // eight results expected below.
  const results = await page.evaluate(() =>
    [false, true].flatMap((stops) => {
      const init = { bubbles: true, cancelable: true, key: 'p', ctrlKey: true };
      const taskManager = { ...init, key: 'Escape', ctrlKey: false, shiftKey: true };
      // On a Russian layout the R key yields `к`, so only `keyCode` 82 identifies Ctrl+R.
      const russianReload = { ...init, key: 'к', keyCode: 82 };
      const keys = [init, taskManager, russianReload].map((key) => new KeyboardEvent('keydown', key));
      return [new MouseEvent('contextmenu', init), ...keys].map((event) => {
        const element = document.body.appendChild(document.createElement('div'));
        let reachedPage = false;
        element.addEventListener(event.type, () => {
          reachedPage = !event.defaultPrevented;
          if (stops) event.stopPropagation();
        });
        element.dispatchEvent(event);
        element.remove();
        // Dispatching is synchronous, so both values are final here. The event must reach the
        // element uncancelled and be cancelled afterwards, even if the element stopped it.
        return reachedPage && event.defaultPrevented;
      });
    }),
  );
  expect(results).toEqual(Array(8).fill(true));
});

test('the wheel does not zoom the window', async () => {
  const isCancelled = async () => {
    const turned = page.evaluate(
      () =>
        new Promise((resolve) => {
          // The timeout reads the flag after the other listeners have run, whatever their order.
          addEventListener('wheel', (event) => setTimeout(() => resolve(event.defaultPrevented)), { once: true });
        }),
    );
    await page.mouse.wheel(0, 100);
    return turned;
  };
  await page.mouse.move(500, 300);
  expect(await isCancelled()).toBe(false);
  await page.keyboard.down('Control');
  expect(await isCancelled()).toBe(true);
  await page.keyboard.up('Control');
  // Without this step, a window that keeps blocking the wheel after Ctrl is released would pass.
  expect(await isCancelled()).toBe(false);
});

test('a hovered link has no address for the browser to show, and still works by keyboard', async () => {
  await startTask(page, '链接');
  const task = page.url();
  // Leaves the task, so that its address can only come back through the link.
  await page.getByRole('button', { name: '新建任务' }).click();
  const link = page.getByRole('link', { name: '链接' }).first();
  await link.hover();
  expect(await link.getAttribute('href')).toBeNull();
  await link.press('Enter');
  await page.waitForURL(task);
});

test('the browser does not ask whether the page may read the clipboard', async () => {
  // `granted` means that no prompt appears. The cast is needed where TypeScript's list of
  // permission names lacks this one.
  const state = await page.evaluate(
    async () => (await navigator.permissions.query({ name: 'clipboard-read' as PermissionName })).state,
  );
  expect(state).toBe('granted');
});
