/*
 * Drives tasks whose prompts make the agent act out one situation each, such as sub-agents,
 * compaction, retries, approvals or questions, and checks what the chat and the task panel show of
 * it. Several tests then reload the page or switch tasks, to prove that the view can be rebuilt
 * from what was stored and not just from live events. The tests share one window, but each starts
 * its own task and works in that one. Locators are looked up anew at each use, so those made
 * before a reload still work after it.
 */
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { page, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';

/**
 * Exists in the page and not in the test process, so it may be used only inside callbacks given to
 * page.evaluate.
 */
declare const zarn: ZarnApi;

setUpJourney();

const completed = () => headline(page).filter({ hasText: '已完成' }).waitFor();
const panel = () => page.getByTestId('chat-task-panel');

test('sub-agents are shown while they work, in the turn and in the task panel', async () => {
  await startTask(page, '子代理 4');
  // The prompt yields two rows. The first one still at work is opened, so its placeholder can be
  // seen before there is any output.
  const rows = page.getByTestId('chat-subagent');
  await rows
    .getByRole('button', { name: /执行中/ })
    .first()
    .click();
  await rows.getByText('子代理执行中，产出到达后展示…').waitFor();
  await completed();
  await rows.getByRole('group', { name: '执行产出' }).waitFor();
  expect(await rows.count()).toBe(2);

  await page.getByRole('button', { name: '任务面板' }).click();
  // The second finished worker can only be found once both have finished, so this also waits for
  // the slower one.
  await panel().getByTestId('chat-task-worker').filter({ hasText: '已完成' }).nth(1).click();
  expect(await panel().getByTestId('chat-subagent-view').innerText()).toContain('子代理视角 · 只读');
});

test('steps are labelled by kind, in the turn and in the task panel', async () => {
  await startTask(page, '各种工具');
  await completed();
  const steps = page.getByTestId('chat-list').getByTestId('chat-tool');
  const labels = '运行命令 下载文件 生成图片 编辑文件 文件创建 查找文件 读取文件 网页搜索 定时任务 查看日历'.split(' ');
  // Compares the order as well as the names. The ten labels match the "10 步" that the panel must
  // report below.
  expect(await steps.allInnerTexts()).toEqual(labels);
  await page.getByRole('button', { name: '任务面板' }).click();
  const listed = await panel().getByTestId('chat-steps').innerText();
  expect(listed).toMatch(/任务处理已完成~\s*10 步/);
  // The panel must show labels and not the raw name of a tool.
  expect(listed).not.toContain('cron_list');
});

test('a compaction is shown live and stays where it happened', async () => {
  await startTask(page, '压缩 3');
  await page.getByText('正在压缩上下文…').waitFor();
  await completed();
  const entries = page.locator('[data-testid="chat-answer"], [data-testid="chat-compact"]');
  // The third entry is the answer that follows the compaction. Its wording doesn't matter here,
  // but its place after the notice does.
  const expected = ['先整理一下前面的内容。', '⬥ 此处上下文已压缩 · 120K → 30K', expect.any(String)];
  expect(await entries.allInnerTexts()).toEqual(expected);
  await page.reload();
  // The steps are folded after a reload, so the turn has to be opened before its entries can be
  // compared.
  await headline(page).click();
  await expect.poll(() => entries.allInnerTexts()).toEqual(expected);

  await page.getByRole('button', { name: '深度思考' }).click();
  const thinking = page.getByTestId('chat-thinking').locator('[tabindex]');
  // Zero means that the text wraps within its frame and needs no sideways scrolling.
  expect(await thinking.evaluate((frame) => frame.scrollWidth - frame.clientWidth)).toBe(0);

  await ask(page, '压缩失败 0');
  await page.getByText('上下文压缩已达上限，建议开始新对话或减少上下文').waitFor();
});

test('a warning is shown while the agent retries and after it has recovered', async () => {
  await startTask(page, '警告 3');
  const warning = page.getByTestId('chat-warning');
  await warning.filter({ hasText: '模型调用失败，正在自动重试：' }).waitFor();
  await completed();
  const recovered = warning.filter({ hasText: '本轮曾发生异常，已自动重试/继续执行：模型服务暂时不可用' });
  await recovered.waitFor();
  // The notice has to come back from the stored history too, where no live retry is left to cause
  // it.
  await page.reload();
  await recovered.waitFor();
  expect(await page.getByTestId('chat-error').count()).toBe(0);
});

test('a step waits for its approval, and the delivered file is listed in the panel', async () => {
  await startTask(page, '写文件：清单.md');
  await page.getByRole('button', { name: /等待你的确认/ }).waitFor();
  await approve(page);
  await page.getByTestId('chat-view-all-artifacts').click();
  await page.getByTestId('chat-task-panel-artifacts').getByRole('button', { name: '清单.md' }).waitFor();
});

test('a half-answered question is kept over a change of task and a reload', async () => {
  await startTask(page, '提问 一下');
  const card = page.getByTestId('ask-user-card');
  await card.getByText('表格').click();
  await card.getByRole('button', { name: '数据' }).click();
  // Filling puts the line break in as text. Pressing Enter for it would submit the answer instead.
  await card.getByRole('textbox').fill('附录\n参考资料');
  await page.getByRole('button', { name: '新建任务' }).click();
  // Until the old card is gone, the checks after the return could match it instead of the restored
  // one.
  await card.waitFor({ state: 'detached' });
  await page.getByRole('link', { name: '提问 一下' }).click();
  await card.getByRole('button', { name: '数据', pressed: true }).waitFor();
  await page.reload();
  await card.getByRole('button', { name: '数据', pressed: true }).waitFor();
  expect(await card.getByRole('textbox').inputValue()).toBe('附录\n参考资料');
  // Enter submits the answer.
  await card.getByRole('textbox').press('Enter');
  await card.getByText('3 / 3').waitFor();
});

test('a task that waits for the user opens at its question, not where they were reading', async () => {
  const list = page.getByTestId('chat-list');
  const card = page.getByTestId('ask-user-card');
  // Looks only at the lower edge of the window, because the user scrolls up here and the card can
  // only leave the view downwards.
  const isInView = () => card.evaluate((element) => element.getBoundingClientRect().top < innerHeight);
  await startTask(page, '季度总结怎么写');
  await completed();
  await ask(page, '提问');
  await card.waitFor();
  // The link in the list is found by the title the task has by now, whatever that is.
  const title = await page.getByRole('heading', { level: 1 }).innerText();
  // The wheel acts on whatever is under the mouse, so the pointer must be over the list first.
  await list.hover();
  await page.mouse.wheel(0, -3000);
  // Makes sure that the card really is out of view, or the last check would prove nothing.
  await expect.poll(isInView).toBe(false);
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByRole('link', { name: title }).first().click();
  await expect.poll(isInView).toBe(true);
});

test('feedback on an expert plan locks its options, and the accepted team is listed', async () => {
  await startTask(page, '专家分工：写一份行业报告');
  await page.getByTestId('dynamic-expert-plan-members').getByText('撰稿人', { exact: true }).waitFor();
  const accept = page.getByTestId('ask-user-card').getByRole('button', { name: /开始/ });
  await page.getByLabel('自定义回答').fill('换一位');
  // Text in the free answer field blocks the ready-made options, and clearing the field unblocks
  // them.
  expect(await accept.isDisabled()).toBe(true);
  await page.getByLabel('自定义回答').clear();
  await accept.click();
  await completed();
  await page.getByRole('button', { name: '任务面板' }).click();
  await expect.poll(() => panel().getByTestId('chat-task-worker').filter({ hasText: '未执行' }).count()).toBe(2);
});

test("a team's turn shows the team, its steps and one answer", async () => {
  await startTask(page, '子代理 0');
  await completed();
  // The last part of the address is the task's id. The team is loaded through the bridge and not
  // by a click, and the reload then lets the page show it.
  await page.evaluate((id) => zarn.experts.load(id, 'report-team'), page.url().split('/').at(-1)!);
  await page.reload();
  await page.getByTestId('chat-team-avatars').waitFor();
  await ask(page, '写文件：团队报告.md');
  // The task's first turn ran before the team was loaded, so only the last one is examined.
  const turn = page.locator('[data-testid^="chat-turn-"]').last();
  await turn.getByTestId('approval-card').waitFor();
  await approve(page);
  await turn.getByTestId('file-card').waitFor();
  await turn.getByTestId('chat-round-cost').waitFor();
  expect(await turn.getByTestId('chat-tool').count()).toBe(1);
  expect(await turn.getByTestId('chat-answer').filter({ hasText: '已经写好' }).count()).toBe(1);
});

test('a long task is copied whole, and a message of an older page is brought into view, also a second time', async () => {
  const turns = page.locator('[data-testid^="chat-turn-"]');
  await startTask(page, '最早的问题');
  await completed();
  for (let count = 2; count <= 9; count++) {
    await ask(page, '各种工具');
    // Waits for the turn just sent: with a count of 2, nth(1) is the second turn. The loop ends
    // with nine turns.
    await turns
      .nth(count - 1)
      .getByTestId('chat-headline')
      .filter({ hasText: '已完成' })
      .waitFor();
  }
  // Read while the first turn is still on the page, since after the reload it belongs to an older
  // page.
  const turnId = (await turns.first().getAttribute('data-testid'))!;
  await page.reload();
  await completed();

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.getByTestId('chat-list').click();
  await page.keyboard.press('Control+a');
  // Index 8 is the ninth turn, so it is attached only once selecting everything has brought in the
  // older pages. Copying earlier would give a partial text.
  await turns.nth(8).waitFor({ state: 'attached' });
  await page.keyboard.press('Control+c');
  const copied = await page.evaluate(() => navigator.clipboard.readText());
  // Each question stands on a line of its own, so nine matching lines mean that no turn is absent
  // or copied twice.
  expect(copied.match(/^(?:最早的问题|各种工具)$/gm)).toHaveLength(9);
  // Drops the older pages again, so the jump below has to load the one it needs.
  await page.reload();
  await completed();

  // The second round asks for the same message again, which must work although nothing but the
  // history entry's key differs.
  for (let round = 0; round < 2; round++) {
    await page.evaluate(
      (focusMessageId) => {
        // Imitates a navigation that carries a message to focus. pushState fires no popstate event
        // itself, so one is dispatched for the router to notice the new entry.
        history.pushState({ usr: { focusMessageId }, key: crypto.randomUUID() }, '');
        dispatchEvent(new PopStateEvent('popstate'));
      },
      turnId.replace('chat-turn-', ''),
    );
    // The app clears this state once it has dealt with the request, so the position is measured
    // after the jump.
    await page.waitForFunction(() => !history.state.usr);
    const top = await page.getByTestId(turnId).evaluate((turn) => turn.getBoundingClientRect().top);
    expect(top).toBeGreaterThan(0);
    // Moves away from the message, so that the next round has to scroll to it again.
    await page.getByRole('button', { name: '回到底部' }).click();
    await page.getByRole('button', { name: '回到底部' }).waitFor({ state: 'hidden' });
  }

  // The scroll position is restored when the user returns from another page.
  const read = turns.nth(4);
  const place = () => read.evaluate((turn) => Math.round(turn.getBoundingClientRect().top));
  await read.evaluate((turn) => turn.scrollIntoView());
  await page.getByRole('button', { name: '回到底部' }).waitFor();
  const before = await place();
  await page.getByRole('navigation', { name: '页面' }).getByRole('link', { name: '技能' }).click();
  await page.getByTestId('chat-list').waitFor({ state: 'detached' });
  await page.goBack();
  await page.getByRole('button', { name: '回到底部' }).waitFor();
  // A precision of -1 accepts a difference below 5 pixels: from 120, a place of 124 passes and 125
  // does not.
  await expect.poll(place).toBeCloseTo(before, -1);
});
