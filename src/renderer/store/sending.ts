import type { ChatMessage, ChatSendOptions } from '#shared/chat/chat';
import { runKeyFromMessageId } from '#shared/chat/message-order';
import { DEFAULT_SESSION_PERMISSION } from '#shared/chat/permission';
import { buildAgentInput, composeUserBlocks, type SendContext } from '#shared/chat/user-context';
import { errorMessage } from '#shared/lib/errors';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { userMessageIdForRunId } from '../chat-model/message-ids.ts';
import { resolvePreviousRunSnapshot, upsertAssistantInConversation } from '../chat-model/message-list.ts';
import { type ChatRun, isRunActive, newRun } from '../chat-model/run.ts';
import type { StoreContext } from './context.ts';
import { pickerSelection } from './models.ts';
import { discardConversation, publishConversation } from './new-conversation.ts';

export interface SendHooks {
  /** Called when the first turn of a new conversation is rejected, just before the conversation is discarded. */
  onTurnRejected?(): void;
}

export interface SendingSlice {
  /** Why the last send failed. Set until the user dismisses it. */
  chatSendNotice?: string;
  clearChatSendNotice(): void;
  /** Resolves to true once the agent accepts the turn, or to false if it was not sent. */
  sendMessage(text: string, context?: SendContext, hooks?: SendHooks, conversationId?: string): Promise<boolean>;
  /** Stops the conversation's turn. Defaults to the active conversation. */
  abortConversation(conversationId?: string): Promise<void>;
}

/** A turn that is being sent and has no run id yet. */
interface StagedTurn {
  conversationId: string;
  question: ChatMessage;
  previousRun: ChatRun | undefined;
}

export function createSendingSlice(context: StoreContext): SendingSlice {
  const { zarn, get, set, runs, bindings, bindConversation, stagedConversations, heldEvents, showToast, warn } =
    context;

  async function sendMessage(
    text: string,
    sendContext: SendContext = {},
    hooks: SendHooks = {},
    conversationId = get().activeConversationId,
  ): Promise<boolean> {
    if (!conversationId || isRunActive(get().runs[conversationId])) return false;
    const turn = stageTurn(conversationId, text, sendContext);
    const held = heldEvents();
    held.set(conversationId, []);
    try {
      const input = buildAgentInput(text, sendContext);
      const answer = await zarn.chat.send(conversationId, input, sendOptions(conversationId));
      const events = held.get(conversationId) ?? [];
      held.delete(conversationId);
      if (!isStillPending(turn)) return false;
      commitTurn(turn, runKeyFromMessageId(answer.id) ?? answer.id);
      for (const event of events) get().handleStreamEvent(event);
      return true;
    } catch (error) {
      held.delete(conversationId);
      if (isStillPending(turn)) withdrawTurn(turn, error, hooks);
      return false;
    }
  }

  function sendOptions(conversationId: string): ChatSendOptions {
    const { permissionProfile = DEFAULT_SESSION_PERMISSION, workspaceId, model } = bindings().of(conversationId);
    return { permissionProfile, workspaceId, model: pickerSelection(get(), model ?? get().model) };
  }

  /** Shows the message immediately, because an agent that is still starting may take a minute to respond. */
  function stageTurn(conversationId: string, text: string, sendContext: SendContext): StagedTurn {
    const startedAt = Date.now();
    const previousRun = get().runs[conversationId];
    const question: ChatMessage = {
      id: `sending-${startedAt}`,
      conversationId,
      role: 'user',
      blocks: composeUserBlocks(text, sendContext),
      createdAt: startedAt,
    };
    changeMessages(conversationId, (messages) => {
      const answer = resolvePreviousRunSnapshot(previousRun, messages);
      return [...(answer ? upsertAssistantInConversation(messages, answer) : messages), question];
    });
    const userMessageId = question.id;
    runs.change(
      conversationId,
      newRun({ conversationId, userMessageId, userText: text, status: 'submitting', startedAt }),
    );
    return { conversationId, question, previousRun };
  }

  /** False if the conversation was deleted or the user changed during the send. */
  function isStillPending({ conversationId, question }: StagedTurn): boolean {
    return get().runs[conversationId]?.userMessageId === question.id;
  }

  function commitTurn({ conversationId, question }: StagedTurn, runId: string): void {
    const userMessageId = userMessageIdForRunId(runId);
    publishConversation(context, conversationId);
    bindConversation(conversationId, { activeAt: question.createdAt });
    changeMessages(conversationId, (messages) =>
      messages
        // A history refresh may have added the message already.
        .filter((message) => message.id !== userMessageId)
        .map((message) => (message.id === question.id ? { ...message, id: userMessageId } : message)),
    );
    const run = get().runs[conversationId]!;
    const status = run.status === 'submitting' ? 'running' : run.status;
    runs.change(conversationId, { ...run, runId, userMessageId, status });
  }

  function withdrawTurn({ conversationId, question, previousRun }: StagedTurn, error: unknown, hooks: SendHooks): void {
    const isStoppedByUser = get().runs[conversationId]?.status === 'stopping';
    if (!isStoppedByUser) set({ chatSendNotice: sendNotice(error) });
    if (stagedConversations().has(conversationId)) {
      warn(
        `[send] 首轮未获准入，撤下会话并写入已删除集合 conversationId=${conversationId} notice=${errorMessage(error)}`,
      );
      hooks.onTurnRejected?.();
      return discardConversation(context, conversationId);
    }
    changeMessages(conversationId, (messages) => messages.filter((message) => message.id !== question.id));
    runs.restore(conversationId, previousRun);
  }

  function changeMessages(conversationId: string, change: (messages: ChatMessage[]) => ChatMessage[]): void {
    set(({ messages }) => ({
      messages: { ...messages, [conversationId]: change(messages[conversationId] ?? []) },
    }));
  }

  async function abortConversation(conversationId = get().activeConversationId): Promise<void> {
    const run = conversationId && get().runs[conversationId];
    if (!run || !isRunActive(run) || run.status === 'stopping') return;
    runs.change(conversationId, { ...run, status: 'stopping' });
    const isStopping = () => {
      const { status, startedAt } = get().runs[conversationId] ?? {};
      return status === 'stopping' && startedAt === run.startedAt;
    };
    try {
      await zarn.chat.abort(conversationId);
      if (isStopping()) get().handleStreamEvent({ type: 'aborted', conversationId });
    } catch (error) {
      warn(`chat.abort failed: ${errorMessage(error)}`);
      if (!isStopping()) return;
      // The agent is still working on the user's files, so they need to know.
      const current = get().runs[conversationId]!;
      runs.change(conversationId, { ...current, status: current.runId ? 'running' : 'submitting' });
      showToast('停止失败，任务仍在运行', 3000, { detail: errorMessage(error) });
    }
  }

  return { clearChatSendNotice: () => set({ chatSendNotice: undefined }), sendMessage, abortConversation };
}

function sendNotice(error: unknown): string {
  const message = friendlyIpcErrorMessage(error, '');
  // The agent prefixes its rejection messages with an error code.
  return message.replace(/\[[A-Z][A-Z0-9_]*\]\s*/g, '').trim() || '发送失败，请稍后重试';
}
