import { expect, test, vi } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { FILE_INFO_HEADER, INTERACTION_STATUS, REPORT_EVENT } from '#shared/mirror/ids';
import { CARD_ANSWER_HEADER } from '#shared/mirror/protocol';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { REJECTED_WORD } from '../../dev/cloud/safety.ts';
import { answerText, type Interaction, isFinished, openCards, payloadsOf } from '../../dev/cloud/topics/topic.ts';
import { soon } from '../cron/tasks-page.ts';
import { startCloudTask } from '../support/cloud-tasks.ts';
import { computer, control, page, restartApp, setUpJourney, startApp } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

setUpJourney();

const topics = () => computer.development.cloud.topics.list(ACCOUNTS[0].uid);
const topicOf = (query: string) => topics().find(({ interactions }) => interactions[0]?.query.content === query);

/** Waits until the cloud's copy of the turn meets the condition. */
function reported(query: string, condition: (turn: Interaction) => unknown): Promise<Interaction> {
  const find = () => topicOf(query)?.interactions.find(condition);
  return vi.waitUntil(find, 30_000);
}

test('a local turn is reported with its approval, file, answer and points', async () => {
  const query = '写文件：清单.md';
  await startTask(page, query);
  const [card] = openCards(await reported(query, (turn) => openCards(turn).length));
  expect(card).toMatchObject({ source: 'permission_interrupt', questions: [{ tool: { tool_name: 'write_file' } }] });
  await approve(page);

  const turn = await reported(query, (each) => isFinished(each) && each.consumedPoints !== undefined);
  const { directives } = turn.response;
  expect(answerText(turn)).toContain('已经写好');
  expect(payloadsOf(directives, CARD_ANSWER_HEADER)).toMatchObject([
    { ask_user_id: card!.ask_user_id, user_cancel: false, answers: [{ selected_options: ['本次允许'] }] },
  ]);
  expect(payloadsOf(directives, FILE_INFO_HEADER)).toMatchObject([
    { fileResultInfo: { fileName: '清单.md', fileType: 'md' } },
  ]);
  expect(topicOf(query)).toMatchObject({ conv_id: page.url().split('/').at(-1), interactions: [{ status: 0 }] });
});

test('stopping a turn cancels its open question', async () => {
  await startTask(page, '提问');
  await reported('提问', (turn) => openCards(turn).length);
  await page.evaluate((id) => zarn.chat.abort(id), topicOf('提问')!.conv_id);
  const { status, response } = await reported('提问', isFinished);
  expect(status).toBe(INTERACTION_STATUS.aborted);
  expect(payloadsOf(response.directives, CARD_ANSWER_HEADER)).toMatchObject([{ user_cancel: true, answers: [] }]);
});

test('a rejected answer is replaced by the reminder', async () => {
  await startTask(page, '越界');
  const turn = await reported('越界', isFinished);
  expect(turn.status).not.toBe(INTERACTION_STATUS.normal);
  expect(JSON.stringify(turn)).not.toMatch(new RegExp(`${REJECTED_WORD}|一切正常`));
  expect(answerText(turn)).not.toBe('');
});

test('a turn that ends while the connection is cut is finished in the cloud later', async () => {
  const { faults } = control.reports;
  await startTask(page, '慢慢讲');
  await reported('慢慢讲', () => true);
  faults[REPORT_EVENT] = 'close';
  await page.getByTestId('composer-stop').click();
  await headline(page).filter({ hasText: '已停止' }).waitFor();
  expect(isFinished(topicOf('慢慢讲')!.interactions[0]!)).toBe(false);
  delete faults[REPORT_EVENT];
  await reported('慢慢讲', isFinished);
});

test('a cloud turn that could not be reported stays in its task, and reaches the cloud after a restart', async () => {
  const { faults } = control.reports;
  faults[REPORT_EVENT] = 'close';
  const id = await startCloudTask(page, '做一份行业调研');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await computer.closeWindow(page);
  delete faults[REPORT_EVENT];
  const openTask = () => page.locator(`a[href$="${id}"]`).click();
  await startApp();
  await openTask();
  await ask(page, '你好');
  await vi.waitUntil(() => topics().find(({ interactions }) => interactions.filter(isFinished).length === 2), 30_000);
  await restartApp();
  await openTask();
  await expect.poll(() => page.getByTestId('chat-answer').count()).toBe(2);
  await expect.poll(() => page.getByTestId('chat-user').first().innerText()).toContain('做一份行业调研');
});

test('a scheduled run is reported with its file', async () => {
  const prompt = '写文件：简报.md';
  await page.evaluate(([text, schedule]) => zarn.cron.create({ name: '晨间简报', prompt: text, schedule }), [
    prompt,
    soon(),
  ] as const);
  const { response } = await reported(prompt, isFinished);
  expect(payloadsOf(response.directives, FILE_INFO_HEADER)).toMatchObject([
    { fileResultInfo: { fileName: '简报.md' } },
  ]);
  expect(topicOf(prompt)).toMatchObject({ title: '晨间简报', permission_mode: 'auto_approve' });
});
