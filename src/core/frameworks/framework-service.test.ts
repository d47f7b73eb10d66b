/*
 * Tests how the service routes conversations, merges the listings of both sides, settles competing
 * switches and hides deleted turns. Each test gets its own service from `setUpService` and fills
 * the local side by pushing into the `rows` or `history` that come with it, while cloud
 * conversations are created in the cloud store.
 */
import { expect, test } from 'vitest';
import type { RuntimeHealth } from '#shared/agent/runtime';
import type { ChatMessage } from '#shared/chat/chat';
import { setUpService } from './testing/service-fixture.ts';

const message = (id: string, role: ChatMessage['role'], text: string): ChatMessage => ({
  id,
  conversationId: 'mine',
  role,
  blocks: [{ type: 'text', text }],
  createdAt: 1,
});

test.each(['rezuvevoviz', 'cloud'] as const)('a conversation goes to its owner while %s is active', async (active) => {
  const { service } = await setUpService();
  await service.switchFramework(active);
  const { id } = service.getCloudStore().create();
  expect(service.conversationFramework(id).framework.id).toBe('cloud');
  // This id was never created in the cloud store, so it is local in spite of its prefix.
  expect(service.conversationFramework('cloud-mine').framework.id).toBe('rezuvevoviz');
});

test('the list merges both sides and says which of them were read', async () => {
  const { service, local, rows } = await setUpService();
  const { id, externalKey } = service.getCloudStore().create();
  // 'copy' carries the cloud conversation's `externalKey`, so it is the same conversation seen
  // from the local side. It is left out although its `updatedAt` of 9 is the newest.
  rows.push({ id: 'a', updatedAt: 1 }, { id: 'copy', externalKey, updatedAt: 9 });
  expect(await service.readConversationListing()).toMatchObject({
    conversations: [
      { id, group: '云端' },
      { id: 'a', group: '本地' },
    ],
    readEnvironments: ['本地', '云端'],
  });
  // A listing narrowed by `localIds` hasn't read the whole local side, so that side isn't reported
  // as read.
  expect(await service.readConversationListing({ localIds: ['a'] })).toMatchObject({ readEnvironments: ['云端'] });
  local.listConversations.mockRejectedValue(new Error('断开'));
  expect(await service.readConversationListing()).toMatchObject({
    conversations: [{ id }],
    readEnvironments: ['云端'],
  });
  // The local side still fails here. With the cloud readable that alone was tolerated above, but a
  // cancelled listing rejects.
  await expect(service.readConversationListing({ isCancelled: () => true })).rejects.toThrow('断开');
});

test("a phone topic's own id is no title, but any other number is", async () => {
  const { service, rows } = await setUpService();
  const topicIds: Record<string, string> = { pelvo_a: '1700000000000', pelvo_b: '1700000000001' };
  service.setPhoneTopics({
    getByPhoneConvId: () => undefined,
    getByLocalSessionId: (id) => (topicIds[id] ? { phoneConvId: topicIds[id] } : undefined),
    withSentFiles: (_id, messages) => messages,
    unbindPhone: () => {},
    beforeDelete: () => {},
    forget: () => {},
  });
  // 'pelvo_a' bears its own topic id and 'pelvo_new' has no topic yet but a title of 13 digits, so
  // both show their session id instead. 'pelvo_b' is paired with a different number and '2026' is
  // shorter than 10 characters, so both keep their titles.
  const titles = { pelvo_a: '1700000000000', pelvo_b: '13800138000', pelvo_new: '1700000000002', pelvo_year: '2026' };
  rows.push(...Object.entries(titles).map(([id, title]) => ({ id, title, updatedAt: 1 })));
  const { conversations } = await service.readConversationListing();
  expect(conversations.map(({ title }) => title)).toEqual(['pelvo_a', '13800138000', 'pelvo_new', '2026']);
});

test('the latest switch wins, and a failed one leaves the cloud active', async () => {
  const { service, runtime } = await setUpService();
  // Neither call is awaited before the other. The cloud request arrives while the local one waits
  // for its probe, which then finds itself overtaken.
  await Promise.all([service.switchFramework('rezuvevoviz'), service.switchFramework('cloud')]);
  expect(service.active().id).toBe('cloud');
  const health = (phase: RuntimeHealth['phase']) => ({ phase, checkedAt: 0 });
  // This failure comes before the registry is changed, the 'stopped' one below after it, so only
  // the second needs a rollback.
  runtime.probe.mockResolvedValueOnce(health('runtime-missing'));
  await expect(service.switchFramework('rezuvevoviz')).rejects.toThrow('PelvoDevu 本地运行时未安装');
  runtime.ensureRunning.mockResolvedValueOnce(health('stopped'));
  await expect(service.switchFramework('rezuvevoviz')).rejects.toThrow('当前状态: stopped');
  expect(service.active().id).toBe('cloud');
});

test('a turn deleted elsewhere is hidden once, also from a page and after a restart', async () => {
  const { service, history, switchUser } = await setUpService();
  // Both questions read the same and one deletion is recorded, so only the first turn may go.
  // Matching within a page that starts at q2 would hide the wrong one.
  for (const turn of [1, 2]) history.push(message(`q${turn}`, 'user', '继续'), message(`a${turn}`, 'assistant', '好'));
  service.getSyncTopicTombstone().record('mine', { deletedQueryTexts: ['继续'] });
  await switchUser('first');
  const chat = service.chatForConversation('mine');
  expect(await chat.getFullMessages('mine')).toEqual(history.slice(2));
  expect((await chat.getHistoryPage('mine', { cursor: null, limit: 2 })).messages).toEqual(history.slice(2));
});
