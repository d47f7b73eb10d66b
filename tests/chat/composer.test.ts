/*
 * Drives the message composer of the desktop app through its real page: typing, sending, queueing,
 * menus, drafts and what happens while the agent process is frozen. Tests share the imported
 * `page`, so each one starts from a new task with an emptied input and usually waits for the turn
 * to end or stops it. Text goes in by `ask` or by raw keys, and results are read back from the
 * rendered chat, the composer or the disk. Where input methods matter, a DevTools session sends
 * the composition events. Where timing matters, signals stop and resume the agent.
 */
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { lengthenClickGuards } from '../support/click-guards.ts';
import { computer, fakeProgram, page, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';

/**
 * Assigned in `prepare`, because it is built from `computer.dir`; the workspace test reads the
 * written file back from here.
 */
let folder: string;

setUpJourney({
  async prepare() {
    folder = join(computer.dir, '季度报告');
    // Without `recursive`, this fails if the folder already exists, so it relies on a fresh
    // `computer.dir`.
    await mkdir(folder);
    // Fake folder dialog that always picks this folder.
    await fakeProgram('zenity', `echo '${folder}'`);
  },
});

// Select-all and Delete remove any draft left by an earlier test, and the click leaves the focus
// in the input, so tests can type at once. As an outer hook it runs before the hook that freezes
// the agent.
beforeEach(async () => {
  await page.getByRole('button', { name: '新建任务' }).click();
  await input().click();
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
});

/**
 * A locator looks the element up again at each use, so it keeps working after reloads and page
 * changes.
 */
const input = (): Locator => page.getByRole('textbox', { name: '任务描述' });

test('without a workspace, "@" says so, and Enter sends the text', async () => {
  await page.keyboard.type('问问@老王');
  await page.getByText('当前任务未绑定本地工作空间').waitFor();
  await page.keyboard.press('Enter');
  await page.getByTestId('chat-user').filter({ hasText: '问问@老王' }).waitFor();
  await headline(page).filter({ hasText: '已完成' }).waitFor();
});

test('Enter does not send during IME composition, and Shift+Enter inserts a line break', async () => {
  // Playwright's keyboard cannot open an IME composition, so the DevTools protocol does it.
  const keyboard = await page.context().newCDPSession(page);
  await page.keyboard.type('1');
  await page.keyboard.press('Shift+Enter');
  // The selection 5 to 5 puts the caret behind the five letters of "nihao".
  await keyboard.send('Input.imeSetComposition', { text: 'nihao', selectionStart: 5, selectionEnd: 5 });
  // `rawKeyDown` has no default action, like a key that the IME consumes.
  await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 13 });
  // Commits the composition: "你好" replaces "nihao". Had Enter been handled, the "1" would be gone
  // or a further line break would show in the next check.
  await keyboard.send('Input.insertText', { text: '你好' });
  expect(await input().innerText()).toBe('1\n你好');
  await page.keyboard.press('Enter');
  await page.getByTestId('chat-user').filter({ hasText: '你好' }).waitFor();
  // While this turn runs, its permissions also limit those of the next test.
  await headline(page).filter({ hasText: '已完成' }).waitFor();
});

test('a sentence in Arabic runs from right to left while it is written, as a message and in the answer', async () => {
  // "Backup" comes before "Main" in the sentence, so it is drawn further right, with the larger x,
  // only when the line runs from right to left.
  const text = 'انسخ الملفات من Backup إلى Main الآن';
  /** Where two words of the element's text are drawn. */
  const places = (element: Locator) =>
    element.evaluate((root) =>
      ['Backup', 'Main'].map((word) => {
        // A range needs a text node and offsets, so the text nodes are searched one by one. A word
        // split over two nodes would not be found.
        const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
        while (walker.nextNode()) {
          const at = walker.currentNode.textContent!.indexOf(word);
          if (at < 0) continue;
          const range = document.createRange();
          range.setStart(walker.currentNode, at);
          range.setEnd(walker.currentNode, at + word.length);
          return range.getBoundingClientRect().x;
        }
        // Comparisons with NaN are false, so `isInOrder` stays false, and the poll goes on, until
        // both words are there.
        return Number.NaN;
      }),
    );
  const isInOrder = async (element: Locator) => {
    const [backup, main] = await places(element);
    return backup! > main!;
  };
  const expectOrder = (element: Locator) => expect.poll(() => isInOrder(element)).toBe(true);
  await page.keyboard.insertText(text);
  await expectOrder(input());
  await page.keyboard.press('Enter');
  // `evaluate` accepts a single match only, so this has to run before the second message exists;
  // the answer is picked with `last()` instead.
  await expectOrder(page.getByTestId('chat-user'));
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await ask(page, `原样回答：${text}`);
  await expectOrder(page.getByTestId('chat-answer').last());
  await headline(page).filter({ hasText: '已完成' }).waitFor();
});

test('a double-click on the send button does not stop the turn', async () => {
  // A finished first turn means that the double-click happens in an existing chat.
  await ask(page, '列出');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await page.keyboard.insertText('慢慢说');
  await page.getByTestId('composer-send').dblclick();
  // The text of the running answer has to get this far, which it would not if the second click had
  // stopped the turn. The stop that follows is a deliberate one.
  await page.getByText('第 2 秒').waitFor();
  await page.getByTestId('composer-stop').click();
  await headline(page).filter({ hasText: '已停止' }).waitFor();
});

test('a click on the arrow right after Enter does not stop the turn', async () => {
  await ask(page, '列出');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  // Measured before sending, because the stop button takes this place during a turn. The clicks
  // land 5 pixels inside the corner.
  const { x, y } = (await page.getByTestId('composer-send').boundingBox())!;
  const restoreGuards = await lengthenClickGuards();
  await ask(page, '慢慢说');
  await page.getByTestId('composer-stop').waitFor();
  // Without the checks of `click`, which would wait for the button.
  await page.mouse.click(x + 5, y + 5);
  await page.getByText('第 2 秒').waitFor();
  // Sends again during the running turn and clicks the same spot; reaching "第 4 秒" shows that the
  // first turn survived this too.
  await ask(page, '接着问');
  await page.mouse.click(x + 5, y + 5);
  // Has to come before the intended click on the stop button.
  await restoreGuards();
  await page.getByText('第 4 秒').waitFor();
  await page.getByTestId('composer-stop').click();
  await headline(page).filter({ hasText: '已停止' }).waitFor();
});

test('a second try to send does not answer the approval card that has come up there', async () => {
  // Not awaited yet: the loop must already be looking for the card when the message is sent, and
  // awaiting it here would never end, as the message is what brings up the card.
  const clicked = page.evaluate(async () => {
    const find = () => document.querySelectorAll<HTMLElement>('[data-testid="approval-card"] button');
    while (find().length === 0) await new Promise(requestAnimationFrame);
    await new Promise((resolve) => setTimeout(resolve, 500));
    for (const button of find()) if (button.textContent.includes('本次允许')) button.click();
  });
  await ask(page, '写文件：通知.md');
  // Lets the early click finish first, so that `approve` comes after it and is the one that
  // answers the card.
  await clicked;
  await approve(page);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
});

test('a task runs in the selected folder with the selected permissions', async ({ skip }) => {
  // The folder dialog is faked by replacing `zenity`, which is a Linux program.
  skip(process.platform !== 'linux');
  await page.getByTestId('composer-workspace').click();
  // The fake program prints the path of `folder`, and the button then shows its last part.
  await page.getByRole('menuitem', { name: '选择本地文件夹' }).click();
  await page.getByRole('button', { name: '工作空间：季度报告' }).waitFor();
  await page.getByTestId('composer-permission').click();
  await page.getByRole('menuitem', { name: '完全访问' }).click();
  await page.getByRole('dialog').getByRole('button', { name: '允许' }).click();
  // No approval step follows, as full access was granted in the dialog.
  await ask(page, '写文件：汇总.md');
  await page.getByTestId('file-card').waitFor();
  expect(await readFile(join(folder, '汇总.md'), 'utf8')).toBeTruthy();
  expect(await page.getByTestId('composer-folder').innerText()).toBe('季度报告');

  // The granted access belongs to that one task; a new one is back at the default.
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByRole('button', { name: '权限档位：默认权限' }).waitFor();
});

test('after a choice in a menu, the focus is in the message or in the dialog that opened', async () => {
  await page.getByTestId('composer-model').click();
  await page.getByRole('menuitem', { name: '自动选择模型' }).click();
  // With `:focus` in the selector, the wait goes on until the focus has arrived.
  await page.locator('[data-testid="composer-input"]:focus').waitFor();
  await page.getByTestId('composer-permission').click();
  await page.getByRole('menuitem', { name: '完全访问' }).click();
  await page.getByRole('dialog').locator('button:focus').getByText('取消').waitFor();
  // Leaves the question without granting full access.
  await page.keyboard.press('Escape');
});

test('a quick action adds its prompt to the own text, and its category goes with one task only', async () => {
  const actions = page.getByRole('group', { name: '快捷指令' });
  await page.keyboard.type('语气轻松');
  await actions.getByRole('button', { name: '文档处理' }).click();
  await actions.getByRole('button', { name: '提炼要点' }).click();
  await actions.getByRole('button', { name: '写工作周报' }).click();
  // The own text must be followed directly by the last prompt and nothing after it. Had the prompt
  // of "提炼要点" stayed, it would stand in between and the pattern would fail.
  await expect.poll(() => input().innerText()).toMatch(/语气轻松\n根据文件夹里本周修改过的文件，写一份工作周报。$/);
  await input().click();
  await page.keyboard.press('Enter');
  await page.getByTestId('chat-user').getByTitle('分类：文档处理').waitFor();
  await page.getByRole('button', { name: '新建任务' }).click();
  // The category buttons are offered again only if the category was dropped with the sent task.
  await actions.getByRole('button', { name: '文档处理' }).waitFor();
});

test('what other pages put into the message leaves the own text alone, and replaces each other', async () => {
  const open = (name: string) => page.getByRole('navigation', { name: '页面' }).getByRole('link', { name }).click();
  await page.keyboard.type('整理录音');
  await open('定时任务');
  await page.getByRole('button', { name: '新建', exact: true }).click();
  await page.getByRole('menuitem', { name: '通过对话创建' }).click();
  await expect.poll(() => input().innerText()).toBe('整理录音\n创建定时任务：');
  await open('技能');
  await page.getByRole('button', { name: '已安装', exact: true }).click();
  await page.getByRole('button', { name: '编写技能', exact: true }).click();
  await page.getByRole('dialog').getByRole('button', { name: '试一试' }).click();
  // The skill prompt has to take the place of the scheduled-task prompt, directly behind the own
  // text; `\s*` leaves open how the two are separated.
  await expect.poll(() => input().innerText()).toMatch(/^整理录音\s*编写技能/);
  expect(await input().innerText()).not.toContain('创建定时任务');
});

test('the prompts of a draft are offered in the mode of its category after a reload', async () => {
  const actions = page.getByRole('group', { name: '快捷指令' });
  await actions.getByRole('button', { name: /^切换到/ }).click();
  await actions.getByRole('button', { name: '读懂项目' }).click();
  await actions.getByRole('button', { name: '介绍项目结构' }).waitFor();
  // The reload discards the page's memory, so the category must come back from what was stored
  // with the draft.
  await page.reload();
  await actions.getByRole('button', { name: '介绍项目结构' }).waitFor();
});

test('a first message rejected by the agent is restored to the composer, with its permissions', async () => {
  const choosePermission = async (name: string) => {
    await page.getByTestId('composer-permission').click();
    await page.getByRole('menuitem', { name }).click();
  };
  await choosePermission('自动批准');
  await ask(page, '整理照片 拒收');
  await page.getByRole('dialog').getByRole('button', { name: '知道了' }).click();
  await page.locator('[data-testid="composer-input"]:focus').waitFor();
  expect(await input().innerText()).toBe('整理照片 拒收');
  await page.getByRole('button', { name: '权限档位：自动批准' }).waitFor();
  // Puts the permission level back for the tests that follow.
  await choosePermission('默认权限');
});

test('a queued message returns to its place if it is let go outside the queue', async () => {
  await startTask(page, '慢慢说');
  await page.getByTestId('chat-answer').last().waitFor();
  // Sent one after the other while the first turn runs, so they queue up in this order.
  for (const text of ['甲', '乙']) await ask(page, text);
  const queued = page.getByTestId('composer-queued');
  await queued.nth(1).waitFor();
  // The drag is done by hand, since the order has to be checked between pressing and releasing:
  // the rows swap while the pointer is over the queue, and the release over the answer must undo
  // that.
  await queued.first().hover();
  await page.mouse.down();
  await queued.last().hover();
  await expect.poll(() => queued.allInnerTexts()).toEqual(['乙', '甲']);
  await page.getByTestId('chat-answer').last().hover();
  await page.mouse.up();
  await expect.poll(() => queued.allInnerTexts()).toEqual(['甲', '乙']);
  await page.getByTestId('composer-stop').click();
});

/**
 * SIGSTOP freezes the agent processes of this test computer without ending them, and SIGCONT lets
 * them go on where they were. If no process matches, nothing happens. Callers run on Linux only,
 * as Windows has no such signals.
 */
function signalAgent(signal: NodeJS.Signals): void {
  const agents = processesOf(computer.dir).filter(({ command }) => command.includes('--desktop-run-agent'));
  for (const { pid } of agents) process.kill(pid, signal);
}

test.runIf(process.platform === 'linux')(
  'a text that ends in a path is sent, also in one piece or while the skills are loading',
  async () => {
    const sent = (text: string) => page.getByTestId('chat-user').filter({ hasText: text });
    await ask(page, '看看 /tmp');
    await sent('看看 /tmp').waitFor();
    // The pause between keys gives the suggestions time to react to the "/", unlike text that
    // arrives in one piece.
    await page.keyboard.type('运行 /tmp/a.sh', { delay: 60 });
    await page.keyboard.press('Enter');
    await sent('运行 /tmp/a.sh').waitFor();

    await page.getByRole('button', { name: '新建任务' }).click();
    // Frozen before the reload, so that the skills cannot finish loading and Enter is pressed
    // while the list still says so.
    signalAgent('SIGSTOP');
    await page.reload();
    await page.locator('[data-testid="composer-input"]:focus').waitFor();
    await page.keyboard.type('清空 /tmp', { delay: 60 });
    await page.getByText('正在加载技能…').waitFor();
    await page.keyboard.press('Enter');
    await page.getByTestId('composer-starting').waitFor();
    signalAgent('SIGCONT');
    await sent('清空 /tmp').waitFor();
  },
);

describe.runIf(process.platform === 'linux')('while the agent is starting', () => {
  beforeEach(() => signalAgent('SIGSTOP'));
  // Runs after a failed test as well; otherwise the agent would stay frozen for the following
  // tests. For an agent that is already running again, the signal changes nothing.
  afterEach(() => signalAgent('SIGCONT'));

  const starting = () => page.getByTestId('composer-starting');

  test('a task is neither sent twice nor lost', async () => {
    await ask(page, '早起的任务');
    // Leaves the composer and comes back, to show that the waiting task outlives the page change.
    await page.getByRole('link', { name: '技能' }).click();
    await page.getByRole('button', { name: '新建任务' }).click();
    await starting().filter({ hasText: '早起的任务' }).waitFor();

    // Playwright dismisses dialogs by itself only while there is no listener, so an empty one
    // turns that off.
    page.on('dialog', () => undefined); // Left to the app.
    // With `runBeforeUnload` the call does not wait for the page to close, so the app can ask its
    // question and the test can cancel.
    await page.close({ runBeforeUnload: true });
    const question = page.getByRole('dialog', { name: '关闭窗口？' }).filter({ hasText: '任务还没有开始' });
    await question.getByRole('button', { name: '取消' }).click();
    signalAgent('SIGCONT');
    await starting().waitFor({ state: 'detached' });
    // The placeholder is part of the rendered text, and seeing it means that the input is empty.
    expect(await input().innerText()).toContain('描述你想完成的事');
    // A click fails if two links match, so this also shows that the task was not created twice.
    await page.getByRole('link', { name: '早起的任务' }).click();
    await headline(page).filter({ hasText: '已完成' }).waitFor();
  });

  // The words are typed in three parts, before the agent resumes, while the task starts and once
  // the chat is open. Text, caret and focus must survive the switch between the pages.
  test('what is typed after Enter goes on in the new task', async () => {
    await page.keyboard.type('一件事');
    await page.keyboard.press('Enter');
    await page.keyboard.type('还有');
    await starting().waitFor();
    signalAgent('SIGCONT');
    await page.keyboard.type('一句话');
    await page.getByTestId('chat-page').waitFor();
    await page.keyboard.type('。');
    expect(await input().innerText()).toBe('还有一句话。');
  });

  test('what is sent after a new task follows it, and no word that is being composed is cut', async () => {
    const keyboard = await page.context().newCDPSession(page);
    const compose = (text: string) =>
      keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
    for (const text of ['写提纲', '用表格', '再短些']) {
      await page.keyboard.type(text);
      await page.keyboard.press('Enter');
    }
    await starting().filter({ hasText: '随后发送：再短些' }).waitFor();
    await page.keyboard.type('还有');
    // Leaves a composition open across the start of the task. Extending it to "yiju" and
    // committing "一句" must give "还有一句", with no letters left over and nothing lost.
    await compose('yi');
    signalAgent('SIGCONT');
    await starting().first().waitFor({ state: 'detached' });
    await compose('yiju');
    await keyboard.send('Input.insertText', { text: '一句' });
    await page.getByTestId('chat-page').waitFor();
    expect(await input().innerText()).toBe('还有一句');
    // Compared as a whole array, so a missing, doubled or misplaced message fails the test.
    const sent = ['写提纲', '用表格', '再短些'].map((text) => expect.stringContaining(text));
    const shown = async () => ({
      queued: await page.getByTestId('composer-queued').count(),
      sent: await page.getByTestId('chat-user').allTextContents(),
    });
    await expect.poll(shown).toEqual({ queued: 0, sent });
  });

  test('a refused task returns to the composer, also if the user is composing the next words there', async () => {
    const keyboard = await page.context().newCDPSession(page);
    await ask(page, '整理相册 拒收');
    await keyboard.send('Input.imeSetComposition', { text: 'ranhou', selectionStart: 6, selectionEnd: 6 });
    signalAgent('SIGCONT');
    // Checked before the commit, so the refused text has to come back while "ranhou" is still
    // being composed.
    await expect.poll(() => input().innerText()).toContain('整理相册 拒收');
    await keyboard.send('Input.insertText', { text: '然后' });
    await page.getByRole('dialog').getByRole('button', { name: '知道了' }).click();
    await page.getByTestId('home-page').waitFor();
    // `[^]*` also matches line breaks; the refused text must come first and the new words after
    // it.
    expect(await input().innerText()).toMatch(/^整理相册 拒收[^]*然后/);
  });

  test('tasks can be written one after the other', async () => {
    const names = ['先做甲', '再做乙', '最后丙'];
    for (const name of names) {
      await page.keyboard.press('Control+n');
      await page.keyboard.type(name);
      await page.keyboard.press('Enter');
    }
    // All three must be waiting together before the agent resumes.
    await expect.poll(() => starting().count()).toBe(3);
    signalAgent('SIGCONT');
    for (const name of names) await page.getByRole('link', { name, exact: true }).waitFor();
  });
});

/**
 * Milliseconds for eight keystrokes up to the next animation frame, so that drawing counts too.
 * Each call leaves its digits in the input.
 */
async function typingTime(): Promise<number> {
  const startedAt = performance.now();
  await page.keyboard.type('12345678');
  await page.evaluate(() => new Promise(requestAnimationFrame));
  return performance.now() - startedAt;
}

test('a pasted one-megabyte line stays editable', async () => {
  // Without an indent argument the JSON is a single line: 25,000 records of up to 44 characters
  // plus commas, about 1.1 million characters.
  const megabyte = JSON.stringify(
    Array.from({ length: 25_000 }, (_, id) => ({ id, name: `名字${id}`, size: 'large' })),
  );
  const empty = await typingTime();
  await input().evaluate((element, text) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    // A dispatched paste event inserts nothing by itself; the text arrives only through the
    // editor's own handler.
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  }, megabyte);
  // Marks the end of the pasted text for the last check, and keeps the first keystroke after the
  // paste out of the measured time.
  await page.keyboard.type('!');
  // A ratio, because a busy machine slows down both. A native text field takes seconds per keystroke.
  expect((await typingTime()) / empty).toBeLessThan(50);
  expect(await input().innerText()).toContain('!12345678');
});
