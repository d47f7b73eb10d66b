/*
 * Drives the topic service against mocked cloud queries and a mocked local agent, and checks what
 * ends up in the cloud store, the emitted events and the recorded calls. Most tests build a
 * fixture, queue cloud replies, call a method of `service.topics` and compare the outcome. Replies
 * queued with a `Once` mock are used up in order, so the order of queueing has to follow the order
 * in which the service asks. The store and the `events` array are shared by all steps of a test,
 * so later expectations build on earlier steps.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { InteractionsPage, SyncInteractionRow, TopicListing, TopicRow } from '#core/reports';
import type { Conversation } from '#shared/chat/chat';
import type { PermissionProfile } from '#shared/chat/permission';
import { STREAMING_TEXT_HEADER } from '#shared/mirror/ids';
import { setUpService } from '../testing/service-fixture.ts';

const BUSY = '删除失败，云端任务繁忙，请稍后重试。';

const listed = (items: TopicRow[], complete = true): TopicListing => ({ items, deletedConvIds: [], complete });
/**
 * Gives each id a topic whose title equals the id. `complete = false` stands for a list that was
 * cut short.
 */
const listing = (ids: string[], complete = true) =>
  listed(
    ids.map((id) => ({ conv_id: id, title: id })),
    complete,
  );
/**
 * The id and both texts derive from `seq`, so `turn(3)` called twice describes the same turn. A
 * turn with question and answer becomes two stored messages, which is why the tests below expect
 * twice as many messages as turns.
 */
const turn = (seq: number, fields: SyncInteractionRow = {}): SyncInteractionRow => ({
  sync_interaction_id: `00170000000000${seq}_x`,
  seq,
  query: { content: `问${seq}` },
  response: { content: `答${seq}` },
  ...fields,
});
/**
 * One page for conversation `a`, newest turn first as the tests pass it. With `has_more` set, the
 * service is told that further pages exist.
 */
const historyPage = (items: SyncInteractionRow[], has_more = false): InteractionsPage => ({
  conv_id: 'a',
  items,
  deleted: [],
  page: 1,
  page_size: 20,
  has_more,
});

/**
 * Starts with the given topics already in the store, put there by a real refresh. The queued reply
 * is used up by that refresh, so a test that refreshes again has to queue its own.
 */
async function withTopics(...ids: string[]) {
  const fixture = await setUpService();
  const { service, queries } = fixture;
  queries.queryAllTopics.mockResolvedValueOnce(listing(ids));
  await service.topics.refreshCloudTopicsFromRemote();
  // Looks the topic up at the time of the call, so it works only while the topic is stored. After
  // a deletion the lookup has no result and reading `id` throws.
  const idOf = (convId: string) => service.getCloudStore().findByConvId(convId)!.id;
  const stored = () =>
    service
      .getCloudStore()
      .list()
      .map(({ externalKey }) => externalKey);
  return { ...fixture, idOf, stored };
}

// An incomplete list may add topics but can't remove any: `b` joins `a`. An empty list is asked
// for a second time, and the topics go only if the second reply is empty too.
test.each([
  ['an incomplete list', [listing(['b'], false)], ['a', 'b']],
  ['an empty list that is not confirmed', [listing([]), listing(['a'])], ['a']],
  ['a confirmed empty list', [listing([]), listing([])], []],
])('after %s the right topics remain', async (_name, replies, remaining) => {
  const { service, queries, stored } = await withTopics('a');
  // The replies are queued before the single refresh, which takes the second one itself when the
  // first is empty.
  for (const reply of replies) queries.queryAllTopics.mockResolvedValueOnce(reply);
  await service.topics.refreshCloudTopicsFromRemote();
  expect(stored()).toEqual(remaining);
});

test('a task that was deleted elsewhere while nobody listened is removed, and the window is told', async () => {
  const { service, queries, events, stored } = await withTopics('a');
  // This task exists in the store before the cloud lists it. Being absent from the list isn't what
  // the test relies on: its key is named in `deletedConvIds`, and that causes the removal and the
  // event.
  const { id, externalKey } = service.getCloudStore().create('新任务');
  queries.queryAllTopics.mockResolvedValueOnce({ ...listing(['a']), deletedConvIds: [externalKey!] });
  await service.topics.refreshCloudTopicsFromRemote();
  expect(stored()).toEqual(['a']);
  expect(events).toContainEqual({ type: 'topic-sync', convId: externalKey, conversationId: id, deleted: true });
});

test('a late topic list neither restores a deleted topic nor reaches the next user', async () => {
  const { service, queries, stored, idOf, switchUser } = await withTopics('a');
  // Holds the cloud's reply back until `meanwhile` has finished, so the list was requested before
  // the change but arrives after it.
  async function refreshAround(meanwhile: () => Promise<void>): Promise<void> {
    let reply = (_listing: TopicListing) => {};
    // The promise's executor runs at once, so `reply` is already the real resolver when the
    // refresh starts.
    queries.queryAllTopics.mockReturnValueOnce(new Promise((resolve) => (reply = resolve)));
    const refresh = service.topics.refreshCloudTopicsFromRemote();
    await meanwhile();
    reply(listing(['a', 'b']));
    await refresh;
  }
  // The late list still names `a`, but its deletion is remembered, so only `b` is taken from it.
  await refreshAround(() => service.topics.deleteConversation(idOf('a')));
  expect(stored()).toEqual(['b']);
  // After the switch the pending refresh must fail instead of writing the first user's topics into
  // the store of the next one.
  await expect(refreshAround(() => switchUser('other'))).rejects.toThrow();
  expect(stored()).toEqual([]);
});

test('history loads share a query, report costs, and replace nothing when they end early', async () => {
  const { service, queries, events, idOf } = await withTopics('a');
  const load = (full = true) => service.topics.loadCloudConversationHistory(idOf('a'), { full });
  queries.queryAllConversations.mockResolvedValueOnce(historyPage([turn(2, { consumedPoints: 3 }), turn(1)]));
  // A full and a partial load start together with a single queued page. Only `turn(2)` carries a
  // cost, so exactly one `round-cost` event may come out; a second event would count the 3 points
  // twice.
  await Promise.all([load(), load(false)]);
  expect(events.filter(({ type }) => type === 'round-cost')).toMatchObject([{ consumedPoints: 3 }]);
  // The page promises more, so the history isn't known completely. `turn(3)` is added, but turns 1
  // and 2 may not be dropped for being absent: three turns with two messages each make 6.
  queries.queryAllConversations.mockResolvedValueOnce(historyPage([turn(3)], true));
  await load();
  expect(service.getCloudStore().getMessages(idOf('a'))).toHaveLength(6);
  expect(await service.topics.markTopicRead(idOf('a'))).toEqual({ convId: 'a', seq: 3 });
  // Reads the latest call at the time it is used, so the same helper serves both expectations.
  const reportedId = () => queries.topicRead.mock.lastCall?.[0].syncInteractionId;
  expect(reportedId()).toBe(turn(3).sync_interaction_id);
  // A turn that the cloud's history doesn't have yet.
  service
    .getCloudStore()
    .appendUserMessage(idOf('a'), '新问题', [], { syncInteractionId: 'own', messageId: 'own:user' });
  // The user's own question has no `seq` yet. It still is the last turn, so its id is reported
  // instead of that of turn 3.
  await service.topics.markTopicRead(idOf('a'));
  expect(reportedId()).toBe('own');
});

// The second reply is older than the turn that arrives during the load. Absence from a complete
// history removes a turn only if it was there when the load began.
test('a turn that arrives while the history is being read stays, and one deleted elsewhere goes', async () => {
  const { service, queries, idOf } = await withTopics('a');
  queries.queryAllConversations.mockResolvedValueOnce(historyPage([turn(2), turn(1)]));
  await service.topics.loadCloudConversationHistory(idOf('a'));
  let reply = (_page: InteractionsPage) => {};
  queries.queryAllConversations.mockReturnValueOnce(new Promise((resolve) => (reply = resolve)));
  const load = service.topics.loadCloudConversationHistory(idOf('a'));
  // Has to run between the start of the load and `reply`, otherwise the test wouldn't cover the
  // overlap.
  service.topics.applySyncedInteraction('a', turn(3));
  reply(historyPage([turn(1)]));
  await load;
  const seqs = service
    .getCloudStore()
    .getMessages(idOf('a'))
    .map(({ seq }) => seq);
  // Turn 2 is gone because the complete page lacks it, and turn 3 stays although the page lacks it
  // as well. Each `seq` appears twice, for question and answer.
  expect(seqs).toEqual([1, 1, 3, 3]);
});

// The cloud repeats its list of deleted turns with each load. The event may name only those that
// the store still held, so `earlier` is left out, and the second identical load reports nothing.
test('the window learns which of its turns were deleted while nobody listened', async () => {
  const { service, queries, events, idOf } = await withTopics('a');
  const load = (deletedIds: string[]) => {
    const deleted = deletedIds.map((id) => ({ sync_interaction_id: id }));
    queries.queryAllConversations.mockResolvedValueOnce({ ...historyPage([turn(1)]), deleted });
    return service.topics.loadCloudConversationHistory(idOf('a'));
  };
  queries.queryAllConversations.mockResolvedValueOnce(historyPage([turn(2), turn(1)]));
  await service.topics.loadCloudConversationHistory(idOf('a'));
  const deletedId = turn(2).sync_interaction_id!;
  await load([deletedId, 'earlier']);
  await load([deletedId, 'earlier']);
  // `toMatchObject` compares the length of an array too, so this also proves that there is just
  // one event.
  expect(events.filter(({ type }) => type === 'topic-sync')).toMatchObject([
    { conversationId: idOf('a'), deletions: { deletedInteractionIds: [deletedId] } },
  ]);
});

test('what was read while the cloud was out of reach is marked there later, but no newer turn', async () => {
  const { service, queries, idOf } = await withTopics('a');
  const ask = (id: string) =>
    service.getCloudStore().appendUserMessage(idOf('a'), id, [], { syncInteractionId: id, messageId: `${id}:user` });
  ask('read');
  // Fails every call until the reset below, so both the marking and the first push go unanswered.
  queries.topicRead.mockRejectedValue(Object.assign(new Error('offline'), { code: 'ETIMEDOUT' }));
  await service.topics.markTopicRead(idOf('a'));
  await service.topics.pushUnsentReads();
  ask('unread');
  // The reset also clears the recorded calls. The last expectation therefore covers just the two
  // pushes that follow.
  queries.topicRead.mockReset().mockResolvedValue({ conv_id: 'a' });
  await service.topics.pushUnsentReads();
  await service.topics.pushUnsentReads();
  // The push sends the turn that was last when the topic was read, not the newer `unread`. Once it
  // has been accepted, the second push has nothing left to send.
  expect(queries.topicRead.mock.calls).toMatchObject([[{ convId: 'a', syncInteractionId: 'read' }]]);
});

test('after a lost connection, the topics and opened histories that changed meanwhile are read again', async () => {
  const { service, queries, events, idOf, stored } = await withTopics('a', 'b');
  queries.queryAllConversations.mockResolvedValue(historyPage([turn(1)]));
  const read = (convId: string) => service.chatForConversation(idOf(convId)).getMessages(idOf(convId));
  expect([await read('a'), await read('a')]).toMatchObject([{ length: 2 }, { length: 2 }]);
  // Empties the array in place, because the fixture goes on adding to this same object.
  events.length = 0;
  // `a` now has a message one minute ahead of the clock, so it counts as changed since its history
  // was read. `b` has no such time and was never opened, and `c` is new.
  queries.queryAllTopics.mockResolvedValueOnce(
    listed([{ conv_id: 'a', title: 'a', last_message_at: Date.now() + 60_000 }, ...listing(['b', 'c']).items]),
  );
  queries.queryAllConversations.mockResolvedValue(historyPage([turn(2), turn(1)]));
  await service.topics.catchUpWithCloud();
  expect(new Set(stored())).toEqual(new Set(['a', 'b', 'c']));
  // The event without an id concerns the topic list, the other one the opened history of `a`.
  // There is none for `b`, so its view isn't reloaded needlessly.
  expect(events.flatMap((event) => (event.type === 'conversation-changed' ? [event.conversationId] : []))).toEqual([
    undefined,
    idOf('a'),
  ]);
  await read('a');
  // A read may answer before the new page has been stored, so the test asks again until both
  // turns, that is 4 messages, are there.
  await expect.poll(() => read('a')).toHaveLength(4);
});

test('the search loads a history only after the topic was used elsewhere, and gives up quickly offline', async () => {
  const { service, queries, idOf } = await withTopics('a', 'b');
  // Moves the last use of both topics to the given time. A time in the future makes a history that
  // was just loaded count as outdated.
  const use = async (lastMessageAt: number) => {
    const items = ['a', 'b'].map((id) => ({ conv_id: id, title: id, last_message_at: lastMessageAt }));
    queries.queryAllTopics.mockResolvedValueOnce(listed(items));
    await service.topics.refreshCloudTopicsFromRemote();
  };
  const load = (id: string) => service.topics.loadMissedTurns(idOf(id));
  queries.queryAllConversations.mockResolvedValue(historyPage([turn(1)]));
  await load('a');
  // Nothing has happened in the topic since the first load, so this one is answered without a
  // query.
  await load('a');
  expect(queries.queryAllConversations).toHaveBeenCalledTimes(1);
  await use(Date.now() + 60_000);
  queries.queryAllConversations.mockRejectedValue(new Error('offline'));
  await expect(load('a')).rejects.toThrow('offline');
  // After the failure for `a`, the load of `b` is refused with its own message and without a
  // query. The count stays at 2, so a search over many topics doesn't wait for one failure after
  // another.
  await expect(load('b')).rejects.toThrow('云端历史暂时无法读取');
  expect(queries.queryAllConversations).toHaveBeenCalledTimes(2);
});

test('a reported conversation is deleted only after its topic, and an unreported one in any case', async () => {
  const { service, queries, local, confirmReport, switchUser } = await setUpService();
  confirmReport('reported');
  await switchUser('first');
  const remove = (id: string) => service.chatForConversation(id).deleteConversation(id);
  // Lasts for all later calls, unlike the single rejection queued next.
  const goOffline = () => queries.deleteTopic.mockRejectedValue(new Error('offline'));
  queries.deleteTopic.mockRejectedValueOnce(new Error('offline'));
  // First attempt: the cloud refuses, so the local conversation must stay untouched, or its topic
  // would be left without it.
  await expect(remove('reported')).rejects.toThrow(BUSY);
  expect(local.deleteConversation).not.toHaveBeenCalled();
  local.deleteConversation.mockRejectedValueOnce(new Error('占用'));
  // Second attempt: the cloud deletes the topic, but the local deletion fails, and its error
  // reaches the caller.
  await expect(remove('reported')).rejects.toThrow('占用');
  goOffline();
  // Third attempt: the cloud is offline, yet the deletion succeeds, because the topic was already
  // deleted in the second attempt. A conversation that was never reported doesn't depend on the
  // cloud at all.
  await remove('reported');
  await remove('unreported');
});

test("a phone's topic is forgotten only once its conversation is deleted", async () => {
  const { service, local } = await setUpService();
  const forget = vi.fn();
  service.setPhoneTopics({
    getByPhoneConvId: () => undefined,
    getByLocalSessionId: () => ({ phoneConvId: '1700000000000' }),
    withSentFiles: (_, messages) => messages,
    unbindPhone() {},
    beforeDelete() {},
    forget,
  });
  const isDeleted = () => service.topics.isDeletedTopic('1700000000000');
  // The local deletion fails first. Forgetting the phone's topic or marking it as deleted at this
  // point would cut the phone off from a conversation that still exists.
  local.deleteConversation.mockRejectedValueOnce(new Error('占用'));
  await expect(service.topics.deleteConversation('mine')).rejects.toThrow('占用');
  expect([forget.mock.calls, isDeleted()]).toEqual([[], false]);
  await service.topics.deleteConversation('mine');
  expect([forget.mock.calls, isDeleted()]).toEqual([[['mine']], true]);
});

test('a bulk deletion spares the main topic and what the cloud refuses', async () => {
  const { service, queries, idOf, stored } = await withTopics('main', 'a', 'b');
  const ids = ['main', 'a', 'b'].map(idOf);
  // `conv_ids` is empty although `a` succeeds, so the outcome is judged by `failed_conv_ids`.
  // `mine` isn't a cloud topic and is deleted locally.
  queries.deleteTopics.mockResolvedValueOnce({ conv_ids: [], failed_conv_ids: ['b'] });
  expect(await service.topics.deleteConversations([...ids, 'mine'])).toEqual({
    deletedIds: [ids[1], 'mine'],
    failed: [
      { id: ids[0], error: '主话题不可删除' },
      { id: ids[2], error: BUSY },
    ],
  });
  expect(stored()).toEqual(['main', 'b']);
});

// Readiness is checked before any deletion, for one conversation as for several. Otherwise the
// cloud's topic could be gone while the local conversation remains.
test('nothing is deleted anywhere while the local agent cannot start', async () => {
  const { service, queries, local, ready } = await setUpService();
  const error = '助手还没有启动，请稍后重试';
  ready.mockRejectedValue(new Error('子进程不可用'));
  await expect(service.chatForConversation('mine').deleteConversation('mine')).rejects.toThrow(error);
  expect(await service.topics.deleteConversations(['mine', 'other'])).toEqual({
    deletedIds: [],
    failed: [
      { id: 'mine', error },
      { id: 'other', error },
    ],
  });
  for (const call of [queries.deleteTopic, queries.deleteTopics, local.deleteConversation]) {
    expect(call).not.toHaveBeenCalled();
  }
});

test('a title is retried until it arrives, unless a newer one replaces it', async () => {
  const { service, queries } = await setUpService();
  // Only the timers are faked, so a minute of retries passes at once while the clock stays real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  for (let failure = 0; failure < 3; failure += 1) queries.updateTopicTitle.mockRejectedValueOnce(new Error('busy'));
  await service.topics.renameConversation('mine', '旧');
  await service.topics.renameConversation('mine', '新');
  await vi.advanceTimersByTimeAsync(60_000);
  // Three failures are queued: for the first title, for the second and for its first retry. The
  // fourth call succeeds and ends the retries. The old title is sent once, because its retry was
  // dropped when the new one came.
  expect(queries.updateTopicTitle.mock.calls.map(([{ title }]) => title)).toEqual(['旧', '新', '新', '新']);
});

test('of a local task that was renamed offline and elsewhere, the newer title counts', async () => {
  const { service, queries, rows, confirmReport } = await setUpService();
  rows.push({ id: 'mine', title: '最初' });
  confirmReport('mine');
  queries.updateTopicTitle.mockRejectedValueOnce(new Error('offline'));
  await service.topics.renameConversation('mine', '周五');
  const settle = (title: string) => service.topics.settleTitle({ conv_id: 'mine', title }, 'local');
  // The first list still has the title from before the renaming, so the unsent one wins. The
  // second has a title from elsewhere, which ends the claim of the unsent one. Hence the third is
  // taken as it comes, even though it equals the first.
  expect([settle('最初'), settle('周六'), settle('最初')]).toEqual(['周五', '周六', '最初']);
});

test('a title given during the sign-out is sent after the next sign-in', async () => {
  const { service, switchUser } = await setUpService();
  // The renaming and the switch overlap on purpose, so the title can't be sent in the ordinary
  // way. It has to be kept for the user who gave it and still count when that user returns.
  await Promise.all([service.topics.renameConversation('mine', '周五'), switchUser('other')]);
  await switchUser('first');
  expect(service.topics.settleTitle({ conv_id: 'mine', title: '最初' }, 'local')).toBe('周五');
});

test('a title is not retried after a sleep, because another device may have given a newer one', async () => {
  const { service, queries } = await setUpService();
  // `Date` is faked too, because the test has to move the clock independently of the timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  queries.updateTopicTitle.mockRejectedValueOnce(new Error('offline'));
  await service.topics.renameConversation('mine', '周五');
  await vi.advanceTimersByTimeAsync(1000);
  // Two days pass on the clock without any timer firing, as during a sleep. The retry that comes
  // due in the next minute has to notice the gap and give up, so the count stays at 1.
  vi.setSystemTime(Date.now() + 2 * 86_400_000);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(queries.updateTopicTitle).toHaveBeenCalledTimes(1);
});

// The cloud's title decides. If it is `旧`, the last one it accepted, nobody else has renamed the
// topic, and `新` is sent again. Any other title counts as newer and replaces the unsent one.
test.each([
  ['the cloud still has the old one', '旧', '新', ['旧', '新', '新']],
  ['another device has given a newer one', '最新', '最新', ['旧', '新']],
])('a title given offline: %s', async (_case, inCloud, remaining, sent) => {
  const { service, queries, switchUser } = await setUpService();
  queries.queryAllTopics.mockResolvedValue(listed([{ conv_id: 'topic', title: '最初' }]));
  await service.prefetchCloudTopics();
  const titles = () =>
    service
      .getCloudStore()
      .list()
      .map(({ id, title }) => ({ id, title }));
  const { id } = titles()[0]!;
  await service.topics.renameConversation(id, '旧');
  // The first title has to be sent before the rejection is queued, or the rejection would hit `旧`
  // instead of `新`.
  await vi.waitFor(() => expect(queries.updateTopicTitle).toHaveBeenCalled());
  queries.updateTopicTitle.mockRejectedValueOnce(new Error('offline'));
  await service.topics.renameConversation(id, '新');
  // Signing out and in again shows that the unsent title outlives the session.
  await switchUser('other');
  await switchUser('first');
  queries.queryAllTopics.mockResolvedValue(listed([{ conv_id: 'topic', title: inCloud }]));
  await service.prefetchCloudTopics();
  expect(titles()).toEqual([{ id, title: remaining }]);
  expect(queries.updateTopicTitle.mock.calls.map(([{ title }]) => title)).toEqual(sent);
});

test('a title from another device ends the retries of an older one', async () => {
  const { service, queries } = await setUpService();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  queries.updateTopicTitle.mockRejectedValueOnce(new Error('busy'));
  await service.topics.renameConversation('mine', '旧');
  // The title arrives from another device while a retry of `旧` is waiting. Without ending that
  // retry, the older title would overwrite the newer one a little later.
  await service.topics.renameConversationFromRemoteSync('local', { id: 'mine' } as Conversation, '新');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(queries.updateTopicTitle).toHaveBeenCalledTimes(1);
});

test('a topic list takes access away, unless it was given while the cloud was out of reach', async () => {
  const { service, queries } = await setUpService();
  // The first argument is what the cloud's list says, the second what applies here. The result is
  // the mode to change to, or undefined if the local one stays.
  const settle = (permission_mode: string, profile: PermissionProfile) =>
    service.topics.settlePermission('mine', { conv_id: 'mine', title: '', permission_mode }, profile);
  // The cloud grants less than what applies here, so the smaller right is taken over. In the next
  // case both already agree, and nothing is sent.
  expect(settle('auto_approve', 'full_access')).toBe('auto_approve');
  expect(settle('auto_approve', 'default')).toBeUndefined();
  expect(queries.updateTopicProperty).not.toHaveBeenCalled();
  // A list can't widen access. The local right stays, and the cloud is corrected to
  // `auto_approve`.
  expect(settle('full_access', 'default')).toBeUndefined();
  expect(queries.updateTopicProperty).toHaveBeenCalledWith({ convId: 'mine', permissionMode: 'auto_approve' });
  queries.updateTopicProperty.mockRejectedValueOnce(new Error('offline'));
  await service.topics.updateTopicProperty('mine', 'full_access');
  // The user gave full access here, but the cloud never learned of it. Its `auto_approve` is
  // therefore out of date: the local right stays and is sent again.
  expect(settle('auto_approve', 'full_access')).toBeUndefined();
  expect(queries.updateTopicProperty).toHaveBeenLastCalledWith({ convId: 'mine', permissionMode: 'full_access' });
});

test("the cloud's echo of a permission change is told apart from a change on the phone", async () => {
  const { service } = await setUpService();
  await service.topics.updateTopicProperty('mine', 'full_access');
  // Only the mode that was just sent from here counts as an echo. Any other mode is a real change
  // and has to be applied.
  const isEcho = (mode: string) => service.topics.isPermissionEcho('mine', mode);
  expect([isEcho('full_access'), isEcho('auto_approve')]).toEqual([true, false]);
});

test("a phone's binding is removed only when a listing shows that its session is gone", async () => {
  const { service, local } = await setUpService();
  const unbindPhone = vi.fn();
  service.setPhoneTopics({
    getByPhoneConvId: () => ({ localSessionId: 'pelvo_1' }),
    getByLocalSessionId: () => undefined,
    withSentFiles: (_, messages) => messages,
    beforeDelete() {},
    forget() {},
    unbindPhone,
  });
  const { findConversationByRemoteConvId: find, invalidateRemoteConvLookup } = service.topics;
  local.listConversations.mockRejectedValueOnce(new Error('断开'));
  // Both lookups have to share the one listing that fails. If the second made its own, that would
  // succeed without the session and remove the binding. A failed listing proves nothing about the
  // session.
  await Promise.all([find('1700000000000'), find('1700000000000')]);
  expect(unbindPhone).not.toHaveBeenCalled();
  // Discards what is remembered for this id, so the next lookup lists the conversations again.
  // That listing succeeds without `pelvo_1`, and the binding goes.
  invalidateRemoteConvLookup('1700000000000');
  expect(await find('1700000000000')).toBeUndefined();
  expect(unbindPhone).toHaveBeenCalledOnce();
});

// With status 0 just the question may be emitted. With status 1 the turn is over although its text
// never became final, so the answer follows with the outcome `error` and takes its time from
// `finish_time`.
test.each([
  [0, [{ role: 'user' }]],
  [1, [{ role: 'user' }, { role: 'assistant', outcome: 'error', createdAt: 4_000_000_000_000 }]],
])('a turn from another device with status %i shows its answer only if it has ended', async (status, shown) => {
  const { service, events } = await setUpService();
  const directives = [{ header: STREAMING_TEXT_HEADER, payload: { streamingText: '一半', isFinal: false } }];
  const row = turn(1, { status, response: { directives }, finish_time: 4_000_000_000_000 });
  service.topics.emitLocalSyncTopicInteraction({ id: 'mine' } as Conversation, row, 'sync');
  expect(events).toMatchObject(shown.map((message) => ({ message })));
});
