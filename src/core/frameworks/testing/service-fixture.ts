import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { directRoutes } from '#core/base';
import type { TopicQueries } from '#core/reports';
import type { RuntimeHealth } from '#shared/agent/runtime';
import type { ChatMessage, Conversation } from '#shared/chat/chat';
import type { FrameworkEvent } from '#shared/chat/events';
import { cloudSideOpener } from '../cloud-side.ts';
import { CloudChatClient } from '../cloud/client/client.ts';
import type { HistoryPageOptions, LocalFramework } from '../contract.ts';
import { FrameworkService } from '../framework-service.ts';
import { FrameworkRegistry } from '../registry.ts';
import type { ReportClient } from '../topics/scope.ts';

const silent = async () => undefined;
const running = async (): Promise<RuntimeHealth> => ({ phase: 'running', checkedAt: 0 });

function fakeLocalChat(rows: Partial<Conversation>[], history: ChatMessage[]) {
  return {
    listConversations: vi.fn(async () => rows),
    getConversationById: async (id: string) => rows.find((row) => row.id === id),
    getMessages: async () => history,
    getHistoryPage: async (_id: string, { limit }: HistoryPageOptions) => ({
      messages: history.slice(-limit),
      nextCursor: null,
      hasMore: history.length > limit,
    }),
    renameConversation: silent,
    deleteConversation: vi.fn(async (_id: string) => undefined),
  };
}

function fakeTopicQueries() {
  return {
    queryAllTopics: vi.fn<TopicQueries['queryAllTopics']>(async () => ({
      items: [],
      deletedConvIds: [],
      complete: true,
    })),
    queryAllConversations: vi.fn<TopicQueries['queryAllConversations']>(),
    updateTopicTitle: vi.fn<TopicQueries['updateTopicTitle']>(async ({ convId, title }) => ({
      conv_id: convId,
      title,
    })),
    updateTopicProperty: vi.fn<TopicQueries['updateTopicProperty']>(async ({ convId }) => ({ conv_id: convId })),
    deleteTopic: vi.fn<TopicQueries['deleteTopic']>(async ({ convId }) => ({ conv_id: convId })),
    deleteTopics: vi.fn<TopicQueries['deleteTopics']>(async () => ({ conv_ids: [] })),
    topicRead: vi.fn<TopicQueries['topicRead']>(async ({ convId }) => ({ conv_id: convId })),
  };
}

/** A service with the real cloud store, a fake local agent and a fake report service. The first user has entered. */
export async function setUpService() {
  const dir = await mkdtemp(join(tmpdir(), 'frameworks-'));
  const log = { info: silent, warn: silent, error: silent, writeAudit: silent };
  const rows: Partial<Conversation>[] = [];
  const history: ChatMessage[] = [];
  const events: FrameworkEvent[] = [];
  const local = fakeLocalChat(rows, history);
  const ready = vi.fn<LocalFramework['ready']>(async () => undefined);
  const runtime = { probe: vi.fn(running), ensureRunning: vi.fn(running), acceptFrameworkHealth: silent };
  const queries = fakeTopicQueries();
  let onFinalReported = (_conversationId: string) => {};
  const reports = {
    ...queries,
    activeReportConvIds: () => [],
    sendEndedTurns: async () => {},
    latestInteractionId: () => undefined,
    isFormerTitle: () => false,
    updateTitle() {},
    forgetUnsentTurns() {},
    setOnFinalReported: (listener: typeof onFinalReported) => void (onFinalReported = listener),
  } as unknown as ReportClient;
  const service = new FrameworkService({
    registry: new FrameworkRegistry(),
    log,
    runtime,
    reports,
    onEvent: (event) => void events.push(event),
    withholdRejected: (_id, messages) => messages,
    presentPath: async (path) => path,
    createLocalFramework: () =>
      ({ id: 'rezuvevoviz', chat: local, ready, connect: silent, disconnect: silent }) as unknown as LocalFramework,
    openCloudSide: cloudSideOpener({
      log,
      platform: {},
      routes: directRoutes,
      client: new CloudChatClient(),
      safety: {
        checkFile: async () => 'accept',
        isRejectedFilePath: () => false,
        recordFileReject() {},
        listRejectEntries: () => [],
      },
      accountModels: () => ({ models: [], defaultModel: '' }),
    }),
  });

  let session = new AbortController();
  async function switchUser(key: string): Promise<void> {
    session.abort();
    await service.leave();
    session = new AbortController();
    await service.enter({ uid: key, key, root: join(dir, key), signal: session.signal });
  }
  await switchUser('first');
  onTestFinished(async () => {
    session.abort();
    await service.leave();
    await rm(dir, { recursive: true, force: true });
  });
  const confirmReport = (conversationId: string) => onFinalReported(conversationId);
  return { service, runtime, local, ready, rows, history, events, queries, switchUser, confirmReport };
}
