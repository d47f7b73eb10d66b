/*
 * Uses the application by keyboard and checks what a screen reader would be told. There are two
 * sources: the accessibility tree, read through the DevTools protocol, gives the name and
 * surroundings of the focused element, and the live regions give what is announced without a move
 * of the focus. goTo() ties them together by pressing a key until the wanted name is heard. The
 * tests continue one session: the first signs in, the second creates the file that the third
 * opens, and each starts from the focus the one before left.
 */
import type { CDPSession } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { page, setUpJourney } from '../support/journey.ts';
import { holdModel } from '../support/model.ts';
import { authorize } from '../support/person.ts';

setUpJourney({ app: 'signed-out' });

/**
 * The part of the protocol's tree nodes that heard() reads.
 */
interface TreeNode {
  nodeId: string;
  parentId?: string;
  ignored: boolean;
  name?: { value: string };
  description?: { value: string };
}

let tree: CDPSession;
beforeAll(async () => {
  tree = await page.context().newCDPSession(page);
});

/** Returns the names and descriptions of what has the focus and of what contains it, from the inside out. */
async function heard(): Promise<string[]> {
  // The protocol wants a reference to the element and not a selector, so the focused element is
  // fetched as a remote object first.
  const { result } = await tree.send('Runtime.evaluate', { expression: 'document.activeElement' });
  const reply = await tree.send('Accessibility.getPartialAXTree', { objectId: result.objectId });
  const nodes = reply.nodes as TreeNode[];
  const texts: string[] = [];
  // The reply begins with the element itself and includes its ancestors. The walk ends at the
  // root, which has no parent to find. A button in a dialog gives the button's text first and the
  // dialog's later.
  for (let node = nodes[0]; node; node = nodes.find(({ nodeId }) => nodeId === node!.parentId)) {
    // Ignored nodes say nothing to a screen reader, but the walk still passes through them to
    // reach their parents.
    if (!node.ignored) texts.push(`${node.name?.value ?? ''} ${node.description?.value ?? ''}`.trim());
  }
  return texts;
}

/** Waits until the screen reader is told so without a move of the focus. */
const announced = (text: string | RegExp) =>
  page.locator('[role="status"][aria-live]').getByText(text).first().waitFor({ state: 'attached' });

/** Presses the key until the focus is on the control of that name. */
async function goTo(name: string | RegExp, key = 'Tab'): Promise<void> {
  const passed: string[] = [];
  // The list starts empty, so the key is pressed at least once, even if the focus is already on a
  // control of that name. A string is matched as a pattern anywhere in the text: "新建" also stops
  // at "新建任务". Where that matters, callers pass an anchored expression.
  while (!passed.at(-1)?.match(name)) {
    // The focus goes round in circles if the name is absent. After 80 steps the test fails and
    // lists what it passed.
    expect(passed.length, `${name} is not among ${passed.join(', ')}`).toBeLessThan(80);
    await page.keyboard.press(key);
    passed.push((await heard())[0]!);
  }
}

async function choose(name: string | RegExp, key = 'Tab'): Promise<void> {
  await goTo(name, key);
  await page.keyboard.press('Enter');
}

/** Presses the option that has the focus. A new card ignores keys briefly. */
async function allow(): Promise<void> {
  // The poll repeats the key until the card is gone, so a key that was ignored does no harm. It
  // stops at a count of 0, before another Enter could reach something else.
  const press = async () => {
    await page.keyboard.press('Enter');
    return page.getByTestId('approval-card').count();
  };
  await expect.poll(press).toBe(0);
}

async function write(text: string): Promise<void> {
  // Keys go to whatever has the focus, so typing must wait until the composer has it.
  await page.locator('[data-testid="composer-input"]:focus').waitFor();
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}

test('signing in', async () => {
  await page.getByText('现网').waitFor();
  await goTo('现网');
  await page.keyboard.press('Space');
  await goTo('我已阅读并同意');
  await page.keyboard.press('Space');
  await authorize(page, 'first', () => choose('登录 Quendra 账号'));
  await page.locator('[data-testid="composer-input"]:focus').waitFor();

  await page.keyboard.type('草稿');
  // Deleting a selection is what is announced, so the draft is selected as a whole first.
  await page.keyboard.press('ControlOrMeta+A');
  // The text is there for only 200 ms, so the page itself notes it.
  const announcement = await page.evaluateHandle(() => {
    const said = new Promise<void>((resolve) => {
      // The observer must be in place before the key is pressed. It looks through the live regions
      // after each change and resolves at the first match, so the text may vanish again unharmed.
      const observer = new MutationObserver(() => {
        const regions = [...document.querySelectorAll('[aria-live]')];
        if (!regions.some(({ textContent }) => textContent.includes('已删除所选内容'))) return;
        observer.disconnect();
        resolve();
      });
      observer.observe(document, { childList: true, characterData: true, subtree: true });
    });
    // The promise is wrapped in an object because evaluateHandle() waits for a bare one. It would
    // then never return, as the deletion comes later.
    return { said };
  });
  await page.keyboard.press('Delete');
  await announcement.evaluate(({ said }) => said);
});

test('what the agent wants to do is said before it is allowed', async () => {
  await write('写文件：周报.md');
  await announced(/^助手在等你确认：允许写入文件吗？.*周报\.md……后面还有 \d+ 个字，请在卡片里读完/);
  await goTo('本次允许', 'Shift+Tab');
  // The tree and the visible text break lines differently, so white space is removed from both
  // before they are compared.
  const said = (await heard()).join(' ').replace(/\s/g, '');
  const details = await page.getByTestId('approval-command').innerText();
  // With the focus on the option, the question, the file name and the full details must be heard
  // from it and what contains it.
  for (const shown of ['允许写入文件吗？', '周报.md', details]) expect(said).toContain(shown.replace(/\s/g, ''));
  await allow();
  await announced('助手已回答');

  await choose('打开 周报.md', 'Shift+Tab');
  await announced('已打开 周报.md');
});

test('a file that takes the place of the list has the focus, and gives it back', async () => {
  await choose('新建标签页');
  await choose('工作空间文件');
  await page.getByTestId('project-tree').getByText('周报.md').waitFor();
  // In a window this small, the opened file replaces the list instead of standing beside it.
  await page.setViewportSize({ width: 1100, height: 650 });
  await choose(/^周报\.md/);
  await page.locator('[aria-label="返回文件列表"]:focus').waitFor();
  await page.keyboard.press('Enter');
  // Going back must return the focus to the entry that was opened and not to the top of the list.
  await expect.poll(async () => (await heard())[0]).toBe('周报.md');
});

test('an answer in the wrong place is said to wait, and every question is heard', async () => {
  await choose('新建任务', 'Shift+Tab');
  await write('提问');
  await announced('助手在等你回答：结果用什么格式？');
  // This goes into the composer and not into the question card, so it is kept as a message and
  // does not count as the answer.
  await write('文档');
  await announced('助手在等你回答上面的问题，之后才会发送这条消息');
  await choose('删除', 'Shift+Tab');
  await choose('删除');
  await choose('表格', 'Shift+Tab');
  // Choosing an answer to the first question moves on by itself. The second keeps its choice
  // pressed and needs the button to go on.
  await page.getByText('2 / 3').waitFor();
  await choose('数据');
  await page.getByRole('button', { name: '数据', pressed: true }).waitFor();
  await choose('下一题');
  await expect.poll(async () => (await heard())[0]).toContain('还有什么要特别注意的？');
  await page.keyboard.type('周五之前完成');
  await page.keyboard.press('Enter');
  await announced('助手已回答');
});

test('a task that waits elsewhere is announced, also while a dialog is open', async () => {
  await choose('新建任务', 'Shift+Tab');
  // The model's answer is held back until the user has left the task and opened a dialog. Without
  // that, the request for approval could come while the task is still in view.
  const answer = holdModel();
  await write('写文件：丁.md');
  await page.getByTestId('composer-stop').waitFor();
  await choose('新建任务', 'Shift+Tab');
  await choose('设置', 'Shift+Tab');
  await page.getByRole('dialog').waitFor();
  answer();
  await announced('「写文件：丁.md」在等你确认');
  // An open dialog hides the rest of the page from screen readers. A live region inside the hidden
  // part would be silent, so none may be there.
  expect(await page.locator('[aria-hidden="true"] [role="status"][aria-live]').count()).toBe(0);
  // Tab reaches a group of options at the chosen one, which may be either of these. The arrow key
  // then moves within the group and applies the choice at once.
  await goTo(/^(?:浅色|跟随系统)$/);
  await goTo('深色', 'ArrowRight');
  await expect.poll(() => page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark');
  await choose('工作区插件', 'Shift+Tab');
  await goTo('浏览器');
  // The state and what a click does would be heard as "on, turn off".
  expect((await heard())[0]).toBe('浏览器 从新建标签页打开');
  await page.keyboard.press('Escape');
  // The name of the task's entry includes that it waits, so it can be heard again after the
  // announcement has passed.
  await goTo('写文件：丁.md 待确认', 'Shift+Tab');
});

test('a dialog says what it asks about', async () => {
  await choose('定时任务', 'Shift+Tab');
  await page.getByTestId('automation-page').waitFor();
  await choose('新建');
  await choose('手动创建', 'ArrowDown');
  // Typed without a move of the focus, so the form must open with the focus in the field for the
  // instructions.
  await page.keyboard.type('汇总昨天的新文件');
  await goTo('任务名称');
  await page.keyboard.type('晨报');
  await choose('保存');
  await page.getByTestId('task-card').waitFor();
  await choose('更多');
  await choose('删除', 'ArrowDown');
  await page.getByRole('dialog').waitFor();
  // The question belongs to the dialog around the focused button, so the whole chain is joined. It
  // is polled because the focus may enter the dialog a little after it appears.
  await expect.poll(async () => (await heard()).join()).toContain('确定删除「晨报」吗？');
  await choose('确认删除');
  await page.getByTestId('task-card').waitFor({ state: 'detached' });
  // The list has gone with its last task.
  await page.locator('[role="tabpanel"]:focus').waitFor();
});

test('a page that a file holds opens in other applications too, and shows how to leave it', async () => {
  await choose('新建任务', 'Shift+Tab');
  await write('写文件：网页.html');
  await announced('助手在等你确认');
  await goTo('本次允许', 'Shift+Tab');
  await allow();
  await announced('助手已回答');
  await choose('打开 网页.html', 'Shift+Tab');
  await page.getByRole('button', { name: '用其他应用打开' }).waitFor();
  const hint = page.getByText('按 F6 离开', { exact: true });
  // The page of the file takes the keyboard once it has the focus. Its name therefore tells how to
  // get out, and the visible hint shows the same for as long as the focus is inside.
  await goTo('网页，按 F6 离开');
  await hint.waitFor();
  await page.keyboard.press('F6');
  await hint.waitFor({ state: 'detached' });
});
