/*
 * Writes a long conversation straight into the session store, then searches for sentences in it
 * and checks that a click on a hit scrolls to the marked words. Each sentence sits in a different
 * kind of content, such as a table, a formula, a folded question or a file name. The window is
 * closed while the store is written and started again afterwards, so the app finds the
 * conversation as existing history. The checks read the ranges of the CSS highlight and their
 * position in the list.
 */
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import type { RecordLog } from '../../dev/agent/record-log.ts';
import { openSessions } from '../bench/sessions.ts';
import { computer, page, setUpJourney, startApp, untilAgentRuns } from '../support/journey.ts';

setUpJourney();

const clauses = Array.from({ length: 60 }, (_, index) => `第 ${index + 1} 条 双方应当遵守诚信原则。`);

/**
 * Records one complete turn: start, whatever the callback adds, and the closing event. The
 * question doubles as the turn's id, so each question may be used only once in a log.
 */
function writeTurn(log: RecordLog, question: string, answer: (turn: string) => void): void {
  log.startTurn(question, question);
  answer(question);
  log.appendToTurn(question, 'chat.final', {});
}

beforeAll(async () => {
  await computer.closeWindow(page);
  const { log } = (await openSessions(computer)).create('case', { title: '合同审查' });
  const say = (turn: string, content: string) => log.appendToTurn(turn, 'chat.delta', { content });
  // The sought sentence is the last of 61 lines, in the part that a folded question hides.
  writeTurn(log, [...clauses, '争议由甲方所在地法院管辖。'].join('\n'), (turn) => say(turn, '收到。'));
  writeTurn(log, '核对期限', (turn) => {
    // This text comes before the tool call and so ends up among the steps, which are closed at
    // first. The bold part makes the sought words span two elements.
    say(turn, '先看第 7 条，**付款期限**写得不清楚。');
    const tool = { name: 'read_file', tool_call_id: 'call' };
    log.appendToTurn(turn, 'chat.tool_call', { tool_call: { ...tool, arguments: { path: '合同.md' } } });
    log.appendToTurn(turn, 'chat.tool_result', { tool_name: tool.name, tool_call_id: 'call', result: '好' });
    // The bold part and the link split the sentence over several elements, while the search sees
    // it as one text.
    const sentence = '甲方应在收到通知后**十五日内**支付[违约金](https://law.example/585)，付款期限从次日起算。';
    say(
      turn,
      [
        ...clauses.slice(0, 48),
        sentence,
        ...clauses,
        '| 项目 | 金额 |\n| --- | --- |\n| 定金 | **24,250** |',
        '1. 先签字\n2. 再付款',
        '按 $x^2+y_1$ 计算，排放 CO$_2$',
      ].join('\n\n'),
    );
    log.appendToTurn(turn, 'chat.file', { files: [{ name: '修订对照.md', path: join(computer.dir, '修订对照.md') }] });
  });
  // These 30 long turns put the sought ones far from the end, where the task opens.
  for (let index = 0; index < 30; index += 1)
    writeTurn(log, `闲聊 ${index}`, (turn) => say(turn, clauses.join('\n\n')));
  await startApp();
  await untilAgentRuns();
}, 90_000);

/**
 * The click fails if there is more than one hit, so the sentence has to be unique among the tasks.
 */
async function openHit(sentence: string): Promise<void> {
  await page.getByRole('button', { name: '搜索', exact: true }).click();
  await page.getByRole('dialog').getByRole('textbox').fill(sentence);
  await page.getByTestId('search-hit').click();
}

/** The marked text, if it is in the middle half of the list. */
const markedText = () =>
  page.evaluate(() => {
    const [range] = (CSS.highlights.get('found-text') ?? []) as Iterable<Range>;
    const list = document.querySelector('[data-testid="chat-list"]')!.getBoundingClientRect();
    const top = range ? range.getBoundingClientRect().top - list.top : 0;
    // In a list 800 pixels high, tops between 200 and 600 count. Without a range the top is 0,
    // which gives no text either.
    if (top <= list.height / 4 || top >= (list.height * 3) / 4) return '';
    // Words that are marked several times are named once, in the order in which they were marked.
    return [...new Set([...CSS.highlights.get('found-text')!].map(String))].join('/');
  });

// Without a third value, the sentence minus its first space is expected, so "签字 再付款" becomes
// "签字再付款": the text of a range has no space between two elements.
test.each([
  ['in a long answer', '收到通知后十五日内支付违约金'],
  ['in a table', '定金 24,250'],
  ['across list items', '签字 再付款'],
  // The source of a formula is among the texts of its drawing.
  ['in a formula', 'x^2+y_1', expect.stringContaining('x^2+y_1')],
  ['partly in a formula', 'CO2', expect.stringMatching(/^CO.*2/)],
  ['in the closed steps', '付款期限写得'],
  ['in a folded question', '甲方所在地法院'],
  ['in the name of a file', '修订对照.md'],
  ['with all words', '违约金 甲方应在 24250', '甲方应在/违约金/24,250'],
])('a click on a hit shows the sentence %s', async (_, sentence, text = sentence.replace(' ', '')) => {
  await openHit(sentence);
  // toEqual also accepts the matchers that the formula cases pass in, which toBe would compare by
  // identity.
  await expect.poll(markedText).toEqual(text);
});

test('a click on a hit shows it while an answer grows at the end', async () => {
  await page.getByRole('button', { name: '回到底部' }).click();
  // The handle keeps the object in the page, so its stop function can still be called after the
  // check.
  const growth = await page.getByTestId('chat-list').evaluateHandle((list) => {
    const column = list.firstElementChild as HTMLElement;
    let height = column.offsetHeight;
    let frame = requestAnimationFrame(function grow() {
      column.style.minHeight = `${(height += 5)}px`;
      // Each frame stores the id of the next one, so stop cancels the request that is pending at
      // that time.
      frame = requestAnimationFrame(grow);
    });
    return { stop: () => cancelAnimationFrame(frame) };
  });
  await openHit('收到通知后十五日内');
  await page.waitForFunction(() => !history.state.usr);
  // Read once and not polled: the hit must be in place as soon as the jump is reported as done.
  expect(await markedText()).toBe('收到通知后十五日内');
  await growth.evaluate(({ stop }) => stop());
});

test('Enter opens the first result, also before it has come', async () => {
  // Leaves the task first, so that its heading can only appear because the search has opened it.
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByRole('button', { name: '搜索', exact: true }).click();
  await page.getByRole('dialog').getByRole('textbox').fill('收到通知后十五日内支付违约金');
  // Pressed without waiting for a hit, so the app must remember the key until the results arrive.
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: '合同审查' }).waitFor();
});
