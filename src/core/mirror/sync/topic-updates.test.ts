/*
 * Runs TopicUpdates against fakes of the topics, agent, reports and tombstones, and checks which
 * of their calls each update leads to. An update enters either through apply, as if it were
 * pushed, or through an applyMissed method or noteOpened, which read it from the faked cloud
 * queries. Parsing, the per-topic queue and the matching of questions are the real code, so
 * results depend on the order of awaited calls. Each test builds its own TopicUpdates, because
 * remembered answers, refresh pauses and early updates live in that instance.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ChatMessage } from '#shared/chat/chat';
import { findDeletedMessageIds, type LocalTurnDeletions } from '#shared/chat/turn-deletion';
import { type SyncTopicUpdate, parseSyncTopicPayload } from '../frames/sync-update.ts';
import { TopicUpdates, type TopicUpdatesDeps } from './topic-updates.ts';

/** The turns that ran on this computer, by their sync ids. */
const RUN_IDS = new Map([
  ['turn', 'r1'],
  ['again', 'r2'],
]);

/**
 * With a conversation, every topic id resolves to it in local mode. Without one, every lookup
 * fails, so an update takes effect only if it brings its own match, as the missed changes do.
 */
function setUp(conversation?: object) {
  const topics = {
    findConversationByRemoteConvId: async () => conversation && { mode: 'local', conversation },
    refreshCloudTopicsFromRemote: vi.fn(async () => {}),
    invalidateRemoteConvLookup() {},
    renameConversationFromRemoteSync: vi.fn(async (..._args: unknown[]) => {}),
    emitLocalSyncTopicInteraction: vi.fn(),
    deleteConversationFromRemoteSync: vi.fn(async (..._args: unknown[]) => {}),
    findLocalConversationById: async (id: string) => ({ id, title: id }),
    // Remote and local ids are the same here, so a test can use one id for a topic and its
    // conversation.
    resolveRemoteTopicConvId: (id: string) => id,
    settleTitle: ({ title }: { title: string }) => title,
    settlePermission: (_id: string, topic: { permission_mode?: string }) => topic.permission_mode,
    isPermissionEcho: () => false,
  };
  // The agent takes every answer, so the fallback to the open cards isn't reached.
  const agent = {
    applyRemoteInvokeRsp: vi.fn(async (..._args: unknown[]) => true),
    chat: {
      getMessages: async (): Promise<object[]> => [],
      // Each title equals its id, so a listed topic counts as renamed only if its title differs
      // from its id.
      listConversations: async () => ['deleted', 'renamed', 'withdrawn', 'same'].map((id) => ({ id, title: id })),
    },
  };
  const reports = {
    // Only the sync ids in RUN_IDS count as turns that ran here. For any other id the code has to
    // compare the question's text.
    runIdOf: (_id: string, syncId: string) => RUN_IDS.get(syncId),
    isFormerTitle: (_id: string, title: string) => title === '旧名',
    // No report is in progress. An active one would keep readDeletedTurns from asking the cloud
    // about that topic.
    activeReportConvIds: (): string[] => [],
    listWaitingTurns: () => [{ convId: 'c', syncInteractionId: 'turn' }],
    reportAgain: vi.fn(),
    queryAllTopics: vi.fn(),
    queryAllConversations: vi.fn(async (): Promise<object> => ({ items: [] })),
  };
  const tombstones = { deletionsOf: () => undefined, record: vi.fn((_convId: string, _new: LocalTurnDeletions) => {}) };
  const emit = vi.fn();
  const allowsMobileConnect = vi.fn(() => true);
  const cancelTurn = vi.fn();
  // The cast turns off the type check of this object, so a dependency that a new test reaches has
  // to be added by hand.
  const updates = new TopicUpdates({
    emit,
    uid: 'u1',
    log: console,
    signal: new AbortController().signal,
    push() {},
    topics,
    agent,
    reports,
    tombstones,
    isBinding: () => false,
    // An answer whose responder is 'pc' therefore counts as given on this computer.
    deviceId: async () => 'pc',
    allowsMobileConnect,
    permissionOf: () => 'full_access',
    cancelFirstTitle() {},
    turns: {
      // Both turns belong to one conversation, but only 'task' was started by the phone, so it is
      // the only one that a synced stop may cancel.
      all: () => [
        { id: 'own', starter: 'window', conversationId: 'c', syncId: 'turn' },
        { id: 'task', starter: 'phone', conversationId: 'c', syncId: 'of-phone' },
      ],
    },
    cancelTurn,
    mobileStore: { forget() {}, forgetTurns: async () => {} },
  } as unknown as TopicUpdatesDeps);
  // The method uses private fields, so it must be bound before a test can call it as a plain
  // function.
  return {
    emit,
    topics,
    agent,
    reports,
    tombstones,
    allowsMobileConnect,
    cancelTurn,
    updates,
    apply: updates.onSyncTopicUpdate.bind(updates),
  };
}

const answer = (device: string, id: string) => ({
  header: { namespace: 'AgentEvent', name: 'InvokeRsp' },
  payload: { responder_device_id: device, answers: [{ question_id: id, selected_options: ['本次允许'] }] },
});

// The directives grow from first and second to first, second and third. The repeated ones are
// skipped by their key, which joins the sync id and the answer, so five directives lead to three
// calls.
test('each answer of a turn is applied once, whatever was answered before it', async () => {
  const { agent, apply } = setUp({ id: 'c', title: '周报' });
  const directives = [answer('pc', 'first')];
  for (const next of [answer('phone', 'second'), answer('phone', 'third')]) {
    directives.push(next);
    const interaction = { sync_interaction_id: 'turn', response: { directives: [...directives] } };
    await apply({ conv_id: 'c', topic_summary: { title: '' }, interaction });
  }
  const applied = agent.applyRemoteInvokeRsp.mock.calls.map(([, given]) => given);
  expect(applied).toMatchObject(['first', 'second', 'third'].map((id) => ({ answers: [{ question_id: id }] })));
});

test('an answer given while this computer was offline is applied once the connection is back', async () => {
  const { agent, reports, updates } = setUp({ id: 'c', title: '周报' });
  const interaction = { sync_interaction_id: 'turn', response: { directives: [answer('phone', 'first')] } };
  reports.queryAllConversations.mockResolvedValue({ items: [{ sync_interaction_id: 'other' }, interaction] });
  await updates.applyMissedAnswers();
  // The push repeats the answer that was just read from the cloud. Both ways share the remembered
  // answers, so the agent still gets one call.
  await updates.onSyncTopicUpdate({ conv_id: 'c', topic_summary: { title: '' }, interaction });
  expect(agent.applyRemoteInvokeRsp.mock.calls).toMatchObject([['c', { answers: [{ question_id: 'first' }] }, 'pc']]);
});

test.each(['read at the next connection', 'pushed'])('a stop whose request got lost is %s', async (way) => {
  const { reports, cancelTurn, updates, apply } = setUp({ id: 'c', title: '周报' });
  const give = async (items: object[]) => {
    reports.queryAllConversations.mockResolvedValue({ items });
    if (way !== 'pushed') return updates.applyMissedStops();
    for (const interaction of items) await apply({ conv_id: 'c', topic_summary: { title: '' }, interaction });
  };
  // Neither row may cancel anything: 'turn' has the aborted status but was started in the window,
  // and 'of-phone' has another status.
  await give([
    { sync_interaction_id: 'turn', status: 3 },
    { sync_interaction_id: 'of-phone', status: 1 },
  ]);
  expect(cancelTurn).not.toHaveBeenCalled();
  await give([{ sync_interaction_id: 'of-phone', status: 3 }]);
  expect(cancelTurn.mock.calls).toEqual([['task']]);
});

test('an answer that is given while phone access is off is refused once, and counts when it is given again', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { agent, reports, allowsMobileConnect, apply } = setUp({ id: 'c', title: '周报' });
  const directives = [answer('pc', 'own'), answer('phone', 'first')];
  const update = {
    conv_id: 'c',
    topic_summary: { title: '' },
    interaction: { sync_interaction_id: 'turn', response: { directives } },
  };
  allowsMobileConnect.mockReturnValue(false);
  // The three rounds fall within the 5000 ms for which a refused answer is ignored, so the phone's
  // answer causes one new report. The answer from 'pc' causes none, because its card needn't
  // return to the phone.
  for (let repeated = 0; repeated < 3; repeated += 1) await apply(update);
  expect([reports.reportAgain.mock.calls, agent.applyRemoteInvokeRsp.mock.calls]).toEqual([[['turn']], []]);
  // A refusal is remembered with an end time and an applied answer with Infinity. Once access is
  // on, only Infinity blocks, so the same answer goes through without waiting.
  allowsMobileConnect.mockReturnValue(true);
  await apply(update);
  expect(agent.applyRemoteInvokeRsp.mock.lastCall).toMatchObject(['c', { answers: [{ question_id: 'first' }] }, 'pc']);
});

test("a turn's update with an old title doesn't undo a rename, but the phone can", async () => {
  const { topics, apply } = setUp({ id: 'c', title: '新名' });
  const renamed = () => topics.renameConversationFromRemoteSync.mock.lastCall?.[2];
  // The interaction makes this more than a rename, so a former title is taken for an outdated
  // repeat. The next update has only a title and is obeyed.
  await apply({ conv_id: 'c', topic_summary: { title: '旧名' }, interaction: { sync_interaction_id: 'turn' } });
  expect(renamed()).toBeUndefined();
  await apply({ conv_id: 'c', topic_summary: { title: '旧名' } });
  expect(renamed()).toBe('旧名');
});

test('what the phone has changed in a topic before its conversation was known is applied in order', async () => {
  const { topics, emit, updates, apply } = setUp({ id: 'c', title: '新对话' });
  const find = topics.findConversationByRemoteConvId;
  topics.findConversationByRemoteConvId = async () => undefined;
  const changed = (title: string, permission_mode: string) =>
    apply({ conv_id: '123456', topic_summary: { title }, permission_mode } as SyncTopicUpdate);
  // The lookup and both refreshes find nothing, so this update is kept until the conversation is
  // known.
  await changed('早', 'full_access');
  topics.findConversationByRemoteConvId = find;
  // It isn't awaited, so noteFound queues behind it under the same topic. This update finds the
  // kept one, applies that first and then itself, which leaves nothing for noteFound.
  const later = changed('晚', 'auto_approve');
  updates.noteFound('123456');
  await later;
  await vi.waitFor(() => expect(topics.renameConversationFromRemoteSync).toHaveBeenCalledTimes(2));
  expect(topics.renameConversationFromRemoteSync.mock.lastCall?.[2]).toBe('晚');
  expect(emit.mock.lastCall).toMatchObject([{ permissionProfile: 'auto_approve' }]);
});

test('an earlier turn of this computer is recognised, although a chip splits its question', async () => {
  const { topics, agent, apply } = setUp({ id: 'c', title: '周报' });
  const blocks = [
    { type: 'text', text: '用' },
    { type: 'skill', name: '写作' },
    { type: 'text', text: ' 写周报' },
  ];
  // The question is spread over two text blocks with a skill between them, and must still equal
  // the cloud's '用 写周报'.
  agent.chat.getMessages = async () => [{ role: 'user', blocks }];
  const turnOf = (content: string) => ({ sync_interaction_id: content, status: 1, query: { content } });
  for (const text of ['用 写周报', '写日报'])
    await apply({ conv_id: 'c', topic_summary: { title: '' }, interaction: turnOf(text) });
  expect(topics.emitLocalSyncTopicInteraction.mock.calls.map(([, , id]) => id)).toEqual(['写日报']);
});

test('of two equal turns, the one that another device has deleted is removed', async () => {
  const { agent, reports, tombstones, apply } = setUp({ id: 'c', title: '周报' });
  const history = ['r1', 'r2'].flatMap((run) =>
    (['user', 'assistant'] as const).map((role): ChatMessage => {
      // Both turns have the same text and time, so apart from their order only the run id in the
      // message id tells them apart.
      return {
        id: `${run}:${role}`,
        conversationId: 'c',
        role,
        blocks: [{ type: 'text', text: '继续' }],
        createdAt: 1,
      };
    }),
  );
  agent.chat.getMessages = async () => history;
  const deleted = [{ sync_interaction_id: 'turn' }];
  reports.queryAllConversations.mockResolvedValue({ items: [{ query: { content: '继续' } }], deleted });
  await apply({ conv_id: 'c', topic_summary: { title: '周报' }, deleted_interactions: deleted });
  // The sync id 'turn' maps to 'r1', which is recorded with it. The text alone couldn't tell which
  // '继续' has gone.
  const [, deletions] = tombstones.record.mock.lastCall!;
  expect([...findDeletedMessageIds(history, deletions)]).toEqual(['r1:user', 'r1:assistant']);
});

test("what other devices changed in this computer's topics while it was off is applied", async () => {
  // Lookups find nothing here, so the changes can only be applied with the conversations that
  // listConversations returned.
  const { topics, reports, emit, updates } = setUp();
  reports.queryAllTopics.mockResolvedValue({
    items: [
      { conv_id: 'renamed', title: '新名' },
      { conv_id: 'withdrawn', title: 'withdrawn', permission_mode: 'auto_approve' },
      { conv_id: 'same', title: 'same' },
      { conv_id: 'elsewhere', title: 'x' },
    ],
    deletedConvIds: ['deleted', 'gone'],
  });
  await updates.applyMissedChanges();
  expect(reports.queryAllTopics).toHaveBeenCalledWith({ sandboxType: 'pc' });
  expect(topics.deleteConversationFromRemoteSync.mock.calls).toMatchObject([['local', { id: 'deleted' }]]);
  expect(topics.renameConversationFromRemoteSync.mock.calls).toMatchObject([['local', { id: 'renamed' }, '新名']]);
  expect(emit.mock.calls).toMatchObject([[{ type: 'permission-profile', conversationId: 'withdrawn' }]]);
});

test('turns that were deleted while this computer was off disappear once their task is opened', async () => {
  const { reports, tombstones, updates } = setUp();
  reports.queryAllTopics.mockResolvedValue({ items: [{ conv_id: 'same', title: 'same' }], deletedConvIds: [] });
  reports.queryAllConversations.mockResolvedValue({ items: [], deleted: [{ sync_interaction_id: 'turn' }] });
  // No list of topics has been read yet, so nothing is asked, but the id is remembered and
  // applyMissedChanges checks it again.
  await updates.noteOpened('same');
  expect(tombstones.record).not.toHaveBeenCalled();
  // The task is still open when the connection is there.
  await updates.applyMissedChanges();
  expect(tombstones.record.mock.calls).toMatchObject([['same', { deletedInteractionIds: ['turn', 'r1'] }]]);
  const queries = reports.queryAllConversations.mock.calls.length;
  // The first check took the topic off the unchecked set, so opening it again costs no query until
  // the next list of topics.
  await updates.noteOpened('same');
  expect(reports.queryAllConversations).toHaveBeenCalledTimes(queries);
});

// The title equals the conversation's, so only the status can have an effect. %j keeps the number
// 1 and the string "1" apart in the test names.
test.each([['deleted'], [1], ['1']])('the status %j of a topic', async (status) => {
  const { topics, apply } = setUp({ id: 'c', title: '周报' });
  const update = parseSyncTopicPayload({ conv_id: 'c', status, topic_summary: { title: '周报' } });
  await apply(update!);
  expect(topics.deleteConversationFromRemoteSync).toHaveBeenCalledTimes(status === 'deleted' ? 1 : 0);
});

test("a stream of updates for another computer's topic causes few queries", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { topics, apply } = setUp();
  for (let second = 0; second < 60; second += 1) {
    await apply({ conv_id: 'elsewhere', topic_summary: { title: '别处' } });
    vi.advanceTimersByTime(1000);
  }
  // Counted in the loop's seconds, the pauses of 2, 4, 8, 16 and 32 allow a fetch at 0, 2, 6, 14
  // and 30. Each fetch refreshes twice, which makes 10.
  expect(topics.refreshCloudTopicsFromRemote.mock.calls.length).toBeLessThanOrEqual(10);
});
