import { expect, test } from 'vitest';
import type { UserScope } from '#core/base';
import type { Conversation } from '#shared/chat/chat';
import type { AgentFramework, LocalFramework } from './contract.ts';
import { FrameworkService } from './framework-service.ts';
import { FrameworkRegistry } from './registry.ts';

/** A class with private state, which is lost if its methods are copied to another object. */
class Chat {
  rows: Partial<Conversation>[] | Error = [];
  readonly deleted: string[] = [];
  readonly #name: string;

  constructor(name: string) {
    this.#name = name;
  }

  async getMessages() {
    return [{ id: this.#name }];
  }

  async deleteConversation(id: string) {
    this.deleted.push(id);
  }

  async listConversations() {
    if (this.rows instanceof Error) throw this.rows;
    return this.rows;
  }
}

const user = { signal: new AbortController().signal } as UserScope;

async function setUp() {
  const [local, cloud] = [new Chat('local'), new Chat('cloud')];
  const registry = new FrameworkRegistry();
  const silent = async () => undefined;
  const unused = () => Promise.reject(new Error('unused'));
  const service = new FrameworkService({
    registry,
    log: { info: silent, warn: silent, error: silent, writeAudit: silent },
    runtime: { probe: unused, ensureRunning: unused, acceptFrameworkHealth: silent },
    onEvent: silent,
    withholdRejected: (_id, messages) => messages.map((message) => ({ ...message, riskRejected: true })),
    createLocalFramework: () => ({ id: 'rezuvevoviz', chat: local, disconnect: silent }) as unknown as LocalFramework,
  });
  await service.enter(user);
  const holdsConversation = (id: string) => id === 'theirs';
  registry.register({ id: 'cloud', chat: cloud, holdsConversation, disconnect: silent } as unknown as AgentFramework);
  return { service, registry, local, cloud };
}

test.each(['rezuvevoviz', 'cloud'] as const)('a conversation goes to its owner while %s is active', async (active) => {
  const { service, registry, local, cloud } = await setUp();
  await registry.switchTo(active);
  const newest = (id: string) => service.chatForConversation(id).getHistoryPage(id, { cursor: null, limit: 1 });
  expect((await newest('cloud-mine')).messages).toEqual([{ id: 'local', riskRejected: true }]);
  expect(await newest('theirs')).toEqual({ messages: [{ id: 'cloud' }], nextCursor: null, hasMore: false });
  await service.deleteConversations(['mine', 'theirs']);
  expect([local.deleted, cloud.deleted]).toEqual([['mine'], ['theirs']]);
});

test('the list merges both sides and says which of them were read', async () => {
  const { service, local, cloud } = await setUp();
  local.rows = [
    { id: 'a', updatedAt: 1 },
    { id: 'copy', externalKey: 'k', updatedAt: 9 },
  ];
  cloud.rows = [{ id: 'b', externalKey: 'k', updatedAt: 2 }];
  expect(await service.readConversationListing()).toMatchObject({
    conversations: [
      { id: 'b', group: '云端' },
      { id: 'a', group: '本地' },
    ],
    readEnvironments: ['本地', '云端'],
  });
  local.rows = new Error('断开');
  cloud.rows = [];
  expect(await service.readConversationListing()).toEqual({ conversations: [], readEnvironments: ['云端'] });
  await expect(service.readConversationListing(() => true)).rejects.toThrow('断开');
  cloud.rows = new Error('损坏');
  await expect(service.readConversationListing()).rejects.toThrow();
});

test("a change of user drops the old user's framework and keeps the environment", async () => {
  const { service, registry } = await setUp();
  await service.leave();
  expect(registry.find('rezuvevoviz')).toBeUndefined();
  await service.enter(user);
  expect(service.active().id).toBe('rezuvevoviz');
});
