/*
 * Checks the task list beside the chat, and the search, against a store filled with hundreds of
 * tasks. Before the tests, a conversation of 150 turns, 300 filler tasks and five recent ones are
 * written while the app is closed. The tests then run in order on this stock, and later ones
 * depend on what earlier ones opened, moved, folded or deleted, down to the exact order and number
 * of tasks. The last test deletes what is left, so it has to stay at the end.
 */
import type { Locator } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { openSessions, writeConversation } from '../bench/sessions.ts';
import { computer, page, setUpJourney, startApp, untilAgentRuns } from '../support/journey.ts';
import { headline, startTask } from '../support/person.ts';

/**
 * Exists only in the page, so it is used inside page.evaluate.
 */
declare const zarn: ZarnApi;

setUpJourney();

const FILLERS = 300;

const taskList = () => page.getByRole('navigation', { name: '任务' });
const taskRow = (name: string) => taskList().getByRole('link', { name, exact: true });
const dialog = () => page.getByRole('dialog');
const bar = () => page.getByRole('group', { name: '批量操作' });

// The store is written while the app is closed, and starting it again makes the tasks appear as
// older history.
beforeAll(async () => {
  await computer.closeWindow(page);
  const store = await openSessions(computer);
  writeConversation(store, { id: 'old', turns: 150 });
  for (let index = 0; index < FILLERS; index += 1) store.create(`filler-${index}`, { title: `旧任务 ${index}` });
  // The store keeps times in seconds, while Date.now gives milliseconds.
  const now = Date.now() / 1000;
  // Later titles get later times, so the list shows them in reverse: 甲 is task-4 and on top, 戊 is
  // task-0 and the last of the five.
  for (const [index, title] of ['戊', '丁', '丙 拒删', '乙', '甲'].entries()) {
    // Several of the others were created in the same millisecond, and the list first shows only ten.
    store.create(`task-${index}`, { title, last_message_at: now + index + 1 });
  }
  await startApp();
  await untilAgentRuns();
}, 90_000);

async function search(keyword: string): Promise<void> {
  await page.getByRole('button', { name: '搜索', exact: true }).click();
  await dialog().getByRole('textbox').fill(keyword);
}

/**
 * Deletes what is selected in the bar. The count must match the selection exactly, or the wait for
 * the question fails. On return the dialog is closed, but failures may still be on their way as a
 * toast.
 */
async function deleteSelection(count: number): Promise<void> {
  await bar().getByRole('button', { name: '删除' }).click();
  const consequences = '删除后对话记录将无法恢复。任务保存在这台电脑上的文件不会被删除。';
  await dialog().getByText(`确定删除选中的 ${count} 个任务吗？${consequences}`).waitFor();
  await dialog().getByRole('button', { name: '删除' }).click();
  await dialog().waitFor({ state: 'detached' });
}

test('a search finds a word in an old task and lands on that message', async () => {
  await search('到此是第 107 轮');
  await dialog().getByText('共 1 条聊天记录').waitFor();
  const hit = page.getByTestId('search-hit');
  expect(await hit.locator('mark').textContent()).toBe('到此是第 107 轮');
  expect(await hit.textContent()).toMatch(/^150 轮.*Pelvo · \d{4}-\d\d-\d\d \d\d:\d\d$/);
  // Opens the first result, as a click on it does.
  await page.keyboard.press('Enter');
  const answer = page.getByTestId('chat-answer').filter({ hasText: '到此是第 107 轮' });
  const isOnScreen = async () => {
    // Asks for visibility first, as boundingBox would wait for an answer that isn't there, while
    // the poll needs a quick no.
    const box = (await answer.isVisible()) && (await answer.boundingBox());
    // It is enough that a part lies between 100 and 600 pixels: a top of 550 passes, a bottom of
    // 90 does not.
    return !!box && box.y < 600 && box.y + box.height > 100;
  };
  await expect.poll(isOnScreen).toBe(true);
  // The user can go on writing at once, also after a result in the open task.
  await page.locator('[data-testid="composer-input"]:focus').waitFor();
  // Stays in the same task, and leaves the view at turn 109, where the next test starts.
  await search('到此是第 109 轮');
  await dialog().getByText('共 1 条聊天记录').waitFor();
  await page.keyboard.press('Enter');
  await page.locator('[data-testid="composer-input"]:focus').waitFor();
});

/** Turns near the view are drawn over several frames, and could move what is in view. */
const areNeighboursDrawn = () =>
  page.getByTestId('chat-list').evaluate((list) => {
    const { top, bottom } = list.getBoundingClientRect();
    return Array.from(list.querySelectorAll('[data-testid^="chat-turn-"]')).every((turn) => {
      const box = turn.getBoundingClientRect();
      const isNear = box.bottom > top - 1000 && box.top < bottom + 1000;
      // A near turn without an answer is still a placeholder, whose height may change once it is
      // drawn. Turns further away don't count.
      return !isNear || turn.querySelector('[data-testid="chat-answer"]');
    });
  });

test('returning to a task shows the place where the user was reading', async () => {
  const found = page.getByTestId('chat-answer').getByText('到此是第 109 轮');
  const place = async () => (await found.boundingBox())!.y;
  // The jump from the last search must be over, or the place measured below could still change.
  await page.waitForFunction(() => !history.state.usr);
  await expect.poll(areNeighboursDrawn).toBe(true);
  const before = await place();
  await page.evaluate(() => (location.hash = '/chat/task-4'));
  await page.getByRole('heading', { name: '甲' }).waitFor();
  await page.goBack();
  await found.waitFor({ state: 'attached' });
  await expect.poll(areNeighboursDrawn).toBe(true);
  // Allows a difference of less than 5 pixels, which leaves room for rounding.
  expect(await place()).toBeCloseTo(before, -1);
  // A screen reader also finds the questions that are far from the view.
  await page
    .getByTestId('chat-list')
    .getByRole('heading', { name: '第 130 个问题', exact: true })
    .waitFor({ state: 'attached' });
});

test('a search by title tells how many more tasks it has found, and shows them', async () => {
  await search('旧任务');
  // Five of the 300 matches are shown at first, so 295 remain. The click adds fifty, which leaves
  // 245 to offer and 55 on display.
  await dialog()
    .getByRole('button', { name: `还有 ${FILLERS - 5} 个任务` })
    .click();
  await dialog()
    .getByRole('button', { name: `还有 ${FILLERS - 55} 个任务` })
    .waitFor();
  expect(await page.getByTestId('search-task').count()).toBe(55);
  await page.keyboard.press('Escape');
});

test('a search is stopped, tried again and paged', async () => {
  // Clicked as soon as it appears, since a cached search ends quickly.
  await page.evaluate(() => {
    // Runs in the page and reacts to each change of its content, which is faster than a click sent
    // by the test.
    const observer = new MutationObserver(() => {
      const stop = [...document.querySelectorAll('button')].find((button) => button.textContent === '停止');
      // Disconnected before the click, so the second search is not stopped as well.
      if (stop) observer.disconnect();
      stop?.click();
    });
    observer.observe(document.body, { childList: true, subtree: true });
  });
  await search('个问题');
  await dialog().getByText('搜索已中断，请重试').waitFor();
  await dialog().getByRole('button', { name: '重试' }).click();
  await dialog().getByRole('button', { name: '加载更多' }).waitFor();
  await dialog().getByRole('button', { name: '加载更多' }).click();
  // One further page brings the hits to 100.
  await expect.poll(() => page.getByTestId('search-hit').count()).toBe(100);
  await page.keyboard.press('Escape');
  await page.locator('[data-testid="composer-input"]:focus').waitFor();
});

test('an old task that opens is listed below the first ten, and a long list renders only the rows near the screen', async () => {
  // The search has opened it.
  await taskRow('150 轮').waitFor();
  // The first ten, and the old task that is open.
  expect(await taskList().getByRole('link').count()).toBe(11);
  await taskList()
    .getByRole('button', { name: /^查看更多/ })
    .click();
  // Its row now has its true place far down among more than 300 tasks, and rows that far from the
  // screen are not rendered.
  await taskRow('150 轮').waitFor({ state: 'detached' });
  expect(await taskList().getByRole('link').count()).toBeLessThan(60);
  // A task that opens comes into view, such as from a notification.
  await page.evaluate(() => (location.hash = '/chat/task-4'));
  await taskRow('甲').waitFor();
  // Back to the short list, which the following tests expect.
  await taskList().getByRole('button', { name: '收起' }).click();
});

test('a folded group is still folded after a restart of the window', async () => {
  // The expected state is part of the lookup, so waiting for group(false) waits until the group is
  // folded.
  const group = (expanded: boolean) => taskList().getByRole('button', { name: '本地任务', exact: true, expanded });
  await page.getByRole('button', { name: '新建任务' }).click();
  await group(true).click();
  await group(false).waitFor();
  await page.reload();
  // Finding the folded button proves the point, and the click unfolds the group for the next
  // tests.
  await group(false).click();
  await taskRow('甲').waitFor();
});

test('the list keeps its order while the mouse is over it', async () => {
  const names = () => taskList().getByRole('link').allTextContents();
  const before = await names();
  await taskRow('丁').hover();
  // Sent through the bridge, so the mouse stays over the list. As the oldest of the five, task-0
  // has the longest way to the top.
  await page.evaluate(() => zarn.chat.send('task-0', '你好', { permissionProfile: 'default' }));
  // The mark shows that the answer has arrived. Without this wait the order could be unchanged
  // simply because nothing had happened yet.
  await page.getByTestId('task-task-0').getByRole('img', { name: '未读' }).waitFor();
  expect(await names()).toEqual(before);
  await page.getByRole('button', { name: '新建任务' }).hover();
  // Once the mouse has left, 戊 moves to the top and the others keep their order.
  await expect.poll(names).toEqual(['戊', ...before.filter((name) => name !== '戊')]);
});

test('tasks picked with Ctrl and Shift are deleted, and the one that fails is reported and stays selected', async () => {
  await taskRow('乙').click();
  await taskRow('乙').click({ modifiers: ['Control'] });
  // The list now reads 戊, 甲, 乙, 丙 拒删, 丁. Shift extends the pick from 乙 to 丁 and so takes in 丙 拒删,
  // which makes three.
  await taskRow('丁').click({ modifiers: ['Control', 'Shift'] });
  await deleteSelection(3);
  await page.getByTestId('toast').getByText('1 个任务删除失败：会话正被占用').waitFor();
  await bar().getByText('已选 1 项').waitFor();
  // The open task, 乙, was among those deleted, so its page has to go too.
  await page.getByTestId('chat-page').waitFor({ state: 'detached' });
  expect((await taskList().getByRole('link').allTextContents()).slice(0, 3)).toEqual(['戊', '甲', '丙 拒删']);
  // A click without a modifier ends the selection.
  await taskRow('甲').click();
  await bar().waitFor({ state: 'detached' });
});

test('tasks picked with Ctrl are no longer picked once their group is folded', async () => {
  const fold = () => taskList().getByRole('button', { name: '本地任务', exact: true }).click();
  await taskRow('甲').click({ modifiers: ['Control'] });
  await bar().getByText('已选 1 项').waitFor();
  await fold();
  // The bar disappears with its last picked task, so nothing hidden can be deleted by mistake.
  await bar().waitFor({ state: 'detached' });
  await fold();
  await taskRow('甲').waitFor();
});

test('a task that waits in a folded group is shown below the list; batch mode leaves it out', async () => {
  await startTask(page, '写文件');
  await page.getByTestId('approval-card').waitFor();
  const notice = page.getByRole('button').filter({ hasText: '写文件待确认' });
  // Opens another task, so that the waiting one is marked in the list. Its row is visible there,
  // so no notice is needed yet.
  await taskRow('甲').click();
  await taskList().getByRole('img', { name: '待确认' }).waitFor();
  expect(await notice.count()).toBe(0);
  await taskList().getByRole('button', { name: '本地任务', exact: true }).click();
  // A click on the notice opens the task and unfolds its group, so its row is back and the notice
  // gone.
  await notice.click();
  await page.getByTestId('approval-card').waitFor();
  await taskRow('写文件').waitFor();
  expect(await notice.count()).toBe(0);
  await page.getByRole('button', { name: '工作空间菜单' }).click();
  await page.getByRole('menuitem', { name: '批量管理' }).click();
  expect(await taskList().getByRole('checkbox', { name: '写文件' }).isDisabled()).toBe(true);
  await bar().getByRole('button', { name: '全选' }).click();
  // The 300 fillers, the long conversation, 戊, 甲 and 丙 拒删 make 304. 乙 and 丁 were deleted before,
  // and the waiting task cannot be selected.
  await bar()
    .getByText(`已选 ${FILLERS + 4} 项`)
    .waitFor();
  await bar().getByRole('button', { name: '全不选' }).click();
  await taskList().getByRole('checkbox', { name: '戊' }).check();
  await deleteSelection(1);
  await bar().waitFor({ state: 'detached' });
  expect(await taskRow('戊').count()).toBe(0);
  // The turn still waits for its approval, so it is ended before the next test starts one of its
  // own.
  await page.getByTestId('composer-stop').click();
  await headline(page).filter({ hasText: '已停止' }).waitFor();
});

test('the notice of a waiting task leaves the row of the open task in view', async () => {
  await startTask(page, '写文件 清单.md');
  await page.getByTestId('approval-card').waitFor();
  // The row of an old filler can only be in view once the list shows more than its first ten.
  await taskList()
    .getByRole('button', { name: /^查看更多/ })
    .click();
  await page.evaluate(() => (location.hash = '/chat/filler-150'));
  const notice = page.getByRole('button').filter({ hasText: '写文件 清单.md待确认' });
  await notice.waitFor();
  const bottomOf = async (element: Locator) => {
    const { y, height } = (await element.boundingBox())!;
    return y + height;
  };
  // The notice takes its room from below the list. The row's lower edge must still end above that
  // of the list, or the row would be cut off.
  await expect.poll(() => bottomOf(taskRow('旧任务 150'))).toBeLessThanOrEqual(await bottomOf(taskList()));
  await notice.click();
  await page.getByTestId('composer-stop').click();
  await headline(page).filter({ hasText: '已停止' }).waitFor();
});

test('deleting all tasks of a section reports those that remain', async () => {
  await page.getByRole('button', { name: '工作空间菜单' }).click();
  await page.getByRole('menuitem', { name: '删除全部任务' }).click();
  await dialog().getByRole('button', { name: '删除' }).click();
  await dialog().waitFor({ state: 'detached' });
  await page.getByTestId('toast').getByText('1 个任务删除失败').waitFor();
  // 丙 拒删 is the one task whose deletion is refused, so it alone is left and makes up the one
  // failure in the toast.
  expect(await taskList().getByRole('link').allTextContents()).toEqual(['丙 拒删']);
});
