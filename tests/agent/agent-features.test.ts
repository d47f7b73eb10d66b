/*
 * Covers features around a conversation: skills from the market, expert teams, the memory profile
 * and the moderation of delivered files. The tests drive the chat through the page, then read the
 * outcome through `zarn` in the window, using the conversation id taken from the address. They
 * share one app, so the upload count is compared with an earlier reading instead of a fixed
 * number.
 */
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import type { TeamEvent } from '#shared/skills/experts';
import { REJECTED_FILE } from '../../dev/cloud/safety.ts';
import { UPLOAD_PATHS } from '../../dev/cloud/uploads.ts';
import { control, page, restartApp, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;
/**
 * Team events are collected on the window object because a local variable would be gone once its
 * `page.evaluate` call returns.
 */
declare const window: { teamEvents: TeamEvent[] };

setUpJourney();

/**
 * Takes the part after the last slash of the address, so it gives an id only while a conversation
 * is open.
 */
const conversationId = () => page.url().split('/').at(-1)!;

/**
 * Completed uploads so far, or 0 while the cloud has no entry for that path. The number only has
 * meaning next to an earlier one.
 */
function uploads(): number {
  return control.requests[`${UPLOAD_PATHS.base}/complete`] ?? 0;
}

test('a skill can be installed, used, disabled and uninstalled', async () => {
  const skill = await page.evaluate(() => zarn.skills.install('会议纪要'));
  expect(skill).toMatchObject({ id: '会议纪要', source: 'market', enabled: true, ready: true, version: '1.0.0' });
  expect(await page.evaluate(() => zarn.skills.install('数据看板'))).toMatchObject({ ready: false });
  await expect(page.evaluate(() => zarn.skills.install('没有的'))).rejects.toThrow('找不到技能 没有的');

  await startTask(page, '用技能 会议纪要');
  await page.getByTestId('chat-answer').filter({ hasText: '先写结论' }).waitFor();

  const left = await page.evaluate(async () => {
    await zarn.skills.setEnabled('会议纪要', false);
    const detail = await zarn.skills.getDetail('会议纪要');
    await zarn.skills.uninstall('数据看板');
    // Built-in skills map to an empty array, which `flatMap` drops. The disabled skill stays in
    // the list and the uninstalled one is gone, which leaves one id.
    return { detail, ids: (await zarn.skills.list()).flatMap(({ id, source }) => (source === 'builtin' ? [] : id)) };
  });
  expect(left).toMatchObject({ detail: { enabled: false, instructions: /./ }, ids: ['会议纪要'] });
});

test('a team runs in a conversation and its events reach the window', async () => {
  await startTask(page, '季度总结怎么写');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  const id = conversationId();
  const team = await page.evaluate(async (conversation) => {
    // The listener is in place before the team is loaded, so events sent during loading are caught
    // as well.
    window.teamEvents = [];
    zarn.experts.onTeamEvent((event) => window.teamEvents.push(event));
    return zarn.experts.load(conversation, 'report-team');
  }, id);
  expect(team).toMatchObject({ type: 'team', teamName: '报告小组', applied: true, previousExpertId: '' });
  expect(await page.evaluate(() => zarn.experts.list('local'))).toMatchObject([{ id: 'report-team', source: 'local' }]);

  await ask(page, '写文件：团队报告.md');
  // The open approval card keeps the turn running, so the refusal to unload is certain and doesn't
  // depend on timing.
  await page.getByTestId('approval-card').waitFor();
  const unload = page.evaluate((conversation) => zarn.experts.unload(conversation), id);
  await expect(unload).rejects.toThrow('当前回合执行中');
  await approve(page);
  await page.getByTestId('file-card').filter({ hasText: '团队报告.md' }).waitFor();
  await headline(page).filter({ hasText: '已完成' }).waitFor();

  const events = await page.evaluate(() => window.teamEvents);
  // The member pauses while it waits for the approval.
  const pause = ['member-status', 'member-status'];
  // Seven events: a task and a status at the start, two statuses around the pause, a task and a
  // status at the end, then the end of the round. `member-file` is left out of this order and
  // checked separately.
  const kinds = ['task', 'member-status', ...pause, 'task', 'member-status', 'round-complete'];
  expect(events.filter(({ kind }) => kind !== 'member-file').map(({ kind }) => kind)).toEqual(kinds);
  const file = expect.objectContaining({ type: 'file', name: '团队报告.md' });
  expect(events).toContainEqual(expect.objectContaining({ kind: 'member-file', memberId: 'writer', blocks: [file] }));

  const { snapshot, history, row } = await page.evaluate(
    async (conversation) => ({
      snapshot: await zarn.experts.getTeamSnapshot(conversation),
      history: await zarn.experts.getTeamHistory(conversation),
      row: (await zarn.chat.listConversations()).conversations.find((item) => item.id === conversation),
    }),
    id,
  );
  // Compared without a filter, unlike the live events: the stored history holds the same seven
  // kinds and no `member-file`.
  expect(history.map(({ kind }) => kind)).toEqual(kinds);
  // The second member got no task, so it is still idle after the round.
  expect(snapshot.members.map(({ name, status }) => [name, status])).toEqual([
    ['撰稿人', 'done'],
    ['核对员', 'idle'],
  ]);
  expect(snapshot.tasks).toMatchObject([{ title: '写文件：团队报告.md', status: 'completed', assigneeId: 'writer' }]);
  expect(row).toMatchObject({ expertId: 'report-team', expertType: 'team' });
  // The same call that was refused during the turn succeeds now that the turn has ended.
  expect(await page.evaluate((conversation) => zarn.experts.unload(conversation), id)).toMatchObject({ applied: true });
});

test('a team planned by the agent is saved with the conversation', async () => {
  await startTask(page, '专家分工：写一份行业报告');
  await page.getByRole('heading', { name: '这项任务适合由 撰稿人、核对员 一起完成' }).waitFor();
  // The turn is waiting for an answer, so the plan can be read from the open prompt. Clicking 开始
  // below answers it and lets the agent go on.
  const [prompt] = await page.evaluate(() => zarn.askUser.list());
  expect(prompt!.questions[0]!.expertPlan!.members.map(({ name }) => name)).toEqual(['撰稿人', '核对员']);
  await page.getByText('开始', { exact: true }).click();
  await page.getByTestId('chat-answer').filter({ hasText: '专家已就位' }).waitFor();
  const messages = await page.evaluate((id) => zarn.chat.getMessages(id), conversationId());
  // Looks through the blocks of the stored messages, and tool results without a team add nothing.
  // toMatchObject also compares array lengths, so exactly one plan with two nodes and one edge
  // must have been saved.
  const plans = messages.flatMap(({ blocks }) =>
    blocks.flatMap((block) => (block.type === 'tool_result' ? (block.dynamicExpertTeam ?? []) : [])),
  );
  expect(plans).toMatchObject([{ nodes: [{ label: '撰稿人' }, { label: '核对员' }], edges: [{ target: 'checker' }] }]);
});

test('the memory profile can be read, changed and reset', async () => {
  // The calls run strictly one after another. Memory is switched off before the reset, which must
  // still clear the one row made by the first call; settings and profile are read after that.
  const seen = await page.evaluate(async () => {
    const changed = await zarn.memory.modifyProfile({ instruction: '喜欢简短的回答' });
    const { payload } = await zarn.memory.getProfile();
    const off = await zarn.memory.setSettings(false);
    const reset = await zarn.memory.resetProfile();
    return {
      changed,
      payload,
      off,
      settings: await zarn.memory.getSettings(),
      reset,
      left: await zarn.memory.getProfile(),
    };
  });
  expect(seen).toMatchObject({
    changed: { atomIds: [expect.any(String)], storeCompleted: true },
    payload: { userMd: '- 喜欢简短的回答' },
    off: { enabled: false },
    settings: { enabled: false },
    reset: { cleared: true, memoryRows: 1, failedRows: 0 },
    left: { payload: { userMd: '' } },
  });
});

test('a file delivered by the agent is moderated, and a rejected one cannot be opened', async () => {
  const checked = uploads();
  await startTask(page, `写文件：${REJECTED_FILE}.md`);
  await approve(page);
  // Used twice, for the live card and again after a restart. The card has to be disabled as well
  // as show the message.
  const expectRejected = async () => {
    const card = page.getByTestId('file-card');
    await card.filter({ hasText: '文件非法，暂不支持加载' }).waitFor();
    expect(await card.isDisabled()).toBe(true);
  };
  await expectRejected();
  // Delivering one file causes exactly one upload: if two were complete before, there are three
  // now.
  expect(uploads()).toBe(checked + 1);
  await headline(page).filter({ hasText: '已完成' }).waitFor();

  const id = conversationId();
  // The verdict has to outlive the process: the reopened conversation shows the same card, still
  // rejected and under the same id.
  await restartApp();
  await page.getByRole('link', { name: REJECTED_FILE }).first().click();
  await expectRejected();
  expect(conversationId()).toBe(id);
});
