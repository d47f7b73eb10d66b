import type { TurnRegister } from '#core/turns';
import { turnIds } from '#shared/chat/turn-identity';
import type { LocalChatFacet } from '../contract.ts';
import { FrameworkError } from '../errors.ts';
import type { Scheduling } from './cron/scheduling.ts';
import { withRecordedRuns } from './cron/transcript-messages.ts';
import { readHistoryPage, readMessages } from './history/history.ts';
import { readPageCursor } from './history/page-cursor.ts';
import type { AgentRequest, RezuveVovizClient } from './link/client.ts';
import type { LocalSessions } from './sessions/sessions.ts';
import type { WorkspaceDiffs } from './sessions/workspace-diffs.ts';
import { checkCapacity } from './turns/capacity.ts';
import type { FileModerator } from './turns/file-moderator.ts';
import type { ChatTurns } from './turns/turns.ts';

const INTERACTIVE_MESSAGES = 200;

interface LocalChatDeps {
  client: RezuveVovizClient;
  request: AgentRequest;
  turns: ChatTurns;
  sessions: LocalSessions;
  scheduling: Scheduling;
  files: FileModerator;
  diffs: WorkspaceDiffs;
  register: Pick<TurnRegister, 'of'>;
  /** Aborted when the user's session ends. */
  signal: AbortSignal;
  /** Starts the agent if it isn't running. */
  awaitAgent(): Promise<void>;
  /** Starts the agent only if it has run before. */
  reviveAgent(): Promise<void>;
}

/** The conversations with the agent on this computer. */
export function createLocalChat(deps: LocalChatDeps): LocalChatFacet {
  const { client, request, turns, sessions, scheduling, files, diffs, signal, awaitAgent, reviveAgent } = deps;
  /** A turn that ends during a read still counts as running, because the read may have missed its end. */
  const watchRunning = (id: string) => {
    const running = () => deps.register.of(id).map((turn) => ({ ...turnIds(turn.id), busySince: turn.busySince }));
    const before = running();
    return (runKey: string) =>
      [...running(), ...before].find(({ runId }) => runId === turnIds(runKey).runId)?.busySince;
  };

  return {
    async send(conversationId, ...turn) {
      // The conversation may have been deleted, or the user signed out, while the message was being checked.
      if (sessions.isDeleted(conversationId) || signal.aborted) {
        throw new FrameworkError('任务已取消', 'CANCELLED');
      }
      return turns.send(conversationId, ...turn);
    },
    checkCapacity: (conversationId) => checkCapacity(request, conversationId),
    async abort(conversationId) {
      const withdrawStop = scheduling.noteStop(conversationId);
      try {
        await turns.abort(conversationId);
      } catch (error) {
        withdrawStop();
        throw error;
      }
    },
    listConversations: (options) => scheduling.listConversations(options),
    getConversationById: (id) => sessions.find(id),
    async getMessages(id, limit = INTERACTIVE_MESSAGES, options) {
      await reviveAgent();
      const runs = await scheduling.transcripts(id);
      const read = await readMessages(client, id, limit, { ...options, busySince: watchRunning(id) });
      return files.withoutPending(withRecordedRuns(id, read, runs, { isWhole: limit <= 0 }));
    },
    async getHistoryPage(id, page) {
      await reviveAgent();
      const runs = await scheduling.transcripts(id);
      let release = () => {};
      const hold = () => void (release = client.holdStreams());
      try {
        const isNewest = page.cursor === null;
        const options = { ...page, ...(isNewest && { busySince: watchRunning(id) }) };
        const read = await readHistoryPage(client, id, options, isNewest ? hold : undefined);
        const { until } = readPageCursor(page.cursor);
        const messages = withRecordedRuns(id, read.messages, runs, { isWhole: !read.hasMore, until });
        return { ...read, messages: files.withoutPending(messages) };
      } finally {
        // Release after the caller has the page, because it appends later stream events to that page.
        setImmediate(release);
      }
    },
    async createConversation(conversation) {
      await awaitAgent();
      return sessions.create(conversation);
    },
    async deleteConversation(id) {
      if (!signal.aborted) await awaitAgent();
      return scheduling.deleteConversation(id);
    },
    async renameConversation(id, title) {
      await reviveAgent();
      return sessions.rename(id, title);
    },
    resolveConversationProjectDir: (id) => sessions.resolveProjectDir(id),
    getWorkspaceDiff: (request) => diffs.get(request),
    watchWorkspaceDiff: (request) => diffs.watch(request),
    unwatchWorkspaceDiff: (watchId) => diffs.unwatch(watchId),
  };
}
