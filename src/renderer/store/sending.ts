import type { ChatMessage, ChatSendOptions, FileBlock } from '#shared/chat/chat';
import { appendDockElementContext, appendWebElementContext } from '#shared/chat/element-blocks';
import type { ChatStreamEvent, TerminalEvent } from '#shared/chat/events';
import { runKeyFromMessageId } from '#shared/chat/message-order';
import { friendlyErrorByCode } from '#shared/chat/model-errors';
import { DEFAULT_SESSION_PERMISSION } from '#shared/chat/permission';
import { blockOfUpload, buildAgentInput, composeUserBlocks, type SendContext } from '#shared/chat/user-context';
import { WORKSPACE_FOLDER_MISSING } from '#shared/files/workspace';
import { errorCode, errorMessage, ZarnError } from '#shared/lib/errors';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { boundHandoffIdentity } from '../chat-model/handoff.ts';
import { userMessageIdForRunId } from '../chat-model/message-ids.ts';
import { withRunAnswer } from '../chat-model/message-list.ts';
import { type ChatRun, isRunActive, newRun } from '../chat-model/run.ts';
import { recordAskedExpert } from './asked-experts.ts';
import type { StoreContext } from './context.ts';
import { pickerSelection } from './models.ts';
import { discardConversation, publishConversation } from './new-conversation.ts';
import { without } from './records.ts';
import { beginStop, confirmStop, isStopping } from './stop-requests.ts';
import { reportMissingFolder } from './workspace-folders.ts';

export interface SendHooks {
  /** Called when the first turn of a new conversation is rejected, just before the conversation is discarded. */
  onTurnRejected?(): void;
}

export interface SendingSlice {
  /** Why the last send failed. Set until the user dismisses it. */
  chatSendNotice?: string;
  /** The code of the error behind the notice, if it has one. */
  chatSendNoticeCode?: string;
  showChatSendNotice(notice: string, code?: string): void;
  clearChatSendNotice(): void;
  /** Asks the agent in the active conversation to send a file whose link has expired. */
  reacquireFile(name: string): Promise<void>;
  /** Work that precedes a send, such as an upload, takes the epoch first and gives up once it is no longer current. */
  captureConversationSendEpoch(conversationId: string): number;
  isConversationSendCurrent(conversationId: string, epoch: number): boolean;
  /** Resolves when the conversation's current epoch ends. Only the latest caller is told. */
  whenConversationSendEnds(conversationId: string): Promise<undefined>;
  /** Called when the conversation is stopped or deleted. */
  invalidateConversationSend(conversationId: string): void;
  /** Whether the conversation's latest turn was sent from this window. Returns true only once per turn. */
  takeUiSendRun(conversationId: string): boolean;
  /** Resolves to true once the agent accepts the turn, or to false if it was not sent. */
  sendMessage(text: string, context?: SendContext, hooks?: SendHooks, conversationId?: string): Promise<boolean>;
  /** Takes back a question of an earlier page that the agent doesn't have. Returns false if there is none. */
  withdrawUnsent(event: TerminalEvent): boolean;
  /** Stops the conversation's turn. Defaults to the active conversation. */
  abortConversation(conversationId?: string): Promise<void>;
}

/** A turn that is being sent and has no run id yet. */
interface StagedTurn {
  conversationId: string;
  question: Pick<ChatMessage, 'id' | 'createdAt'>;
  previousRun: ChatRun | undefined;
}

type SentTurn = Pick<ChatMessage, 'id' | 'syncInteractionId'>;

export function createSendingSlice(context: StoreContext): SendingSlice {
  const { zarn, get, set, runs, bindings, bindConversation, heldEvents, showToast, warn } = context;
  const { user, timing, findConversation, changeMessages, unsentTexts } = context;
  const sendEpochs = new Map<string, number>();
  const epochEnds = new Map<string, () => void>();
  const uiSendRuns = user.own(() => new Set<string>());
  const epochOf = (conversationId: string) => sendEpochs.get(conversationId) ?? 0;

  async function sendMessage(
    text: string,
    sendContext: SendContext = {},
    hooks: SendHooks = {},
    conversationId = get().activeConversationId,
  ): Promise<boolean> {
    if (!conversationId || isRunActive(get().runs[conversationId])) return false;
    const turn = stageTurn(conversationId, text, sendContext);
    uiSendRuns().add(conversationId);
    timing.markSendTiming('turn-staged');
    heldEvents().set(conversationId, []);
    try {
      const withWeb = appendWebElementContext(buildAgentInput(text, sendContext), sendContext.webElements);
      const input = appendDockElementContext(withWeb, sendContext.dockElements);
      // The core drops the question once the agent has it. A later save would bring it back, or leave it in the draft,
      // which the composer empties right after this call.
      await undefined;
      unsentTexts.flush();
      const answer = await zarn.chat
        .send(conversationId, input, sendOptions(conversationId, sendContext))
        .catch((error: unknown) => findSentTurn(conversationId, error));
      timing.markSendTiming('turn-accepted');
      const events = releaseEvents(conversationId);
      if (!isStillPending(turn)) return false;
      const runId = runKeyFromMessageId(answer.id) ?? answer.id;
      commitTurn(turn, runId, answer.syncInteractionId);
      // An event may end this turn and begin the next send, which must not take the others for its own.
      for (const event of events) get().handleStreamEvent({ ...event, runId: event.runId ?? runId });
      return true;
    } catch (error) {
      const events = releaseEvents(conversationId);
      if (!isStillPending(turn)) return false;
      withdrawTurn(turn, error, hooks);
      // The user may have asked something on the phone meanwhile.
      const unsent = events.find((event) => 'isUnsent' in event)?.runId;
      for (const event of events) if (!unsent || event.runId !== unsent) get().handleStreamEvent(event);
      return false;
    }
  }

  /** The core may have the question although its reply was lost. Sent again, it would be answered twice. */
  async function findSentTurn(conversationId: string, error: unknown): Promise<SentTurn> {
    const turns = errorCode(error) === 'BRIDGE_DISCONNECTED' ? await zarn.chat.listOpenTurns() : [];
    const sent = turns.find((turn) => turn.conversationId === conversationId && turn.isAskedHere);
    if (!sent) throw error;
    return { id: sent.runId };
  }

  function releaseEvents(conversationId: string): ChatStreamEvent[] {
    const events = heldEvents().get(conversationId) ?? [];
    heldEvents().delete(conversationId);
    return events;
  }

  function sendOptions(conversationId: string, { files, uploadedFiles, connectors }: SendContext): ChatSendOptions {
    const { permissionProfile = DEFAULT_SESSION_PERMISSION, workspaceId, model } = bindings().of(conversationId);
    const expert = findConversation(conversationId)?.expertId?.trim();
    return {
      permissionProfile,
      workspaceId,
      model: pickerSelection(get(), model ?? get().model),
      ...(expert && { expert }),
      ...(uploadedFiles?.length && { attachments: uploadedFiles }),
      ...(files?.length && { attachedPaths: files.map(({ path }) => path) }),
      ...(connectors?.length && { connectors }),
    };
  }

  /** Shows the message immediately, because an agent that is still starting may take a minute to respond. */
  function stageTurn(conversationId: string, text: string, sendContext: SendContext): StagedTurn {
    const startedAt = Date.now();
    const previousRun = get().runs[conversationId];
    // Messages are sorted by time, and the clock may have been set back.
    const lastAt = Math.max(0, ...(get().messages[conversationId] ?? []).map(({ createdAt }) => createdAt));
    const question: ChatMessage = {
      id: `sending-${startedAt}`,
      conversationId,
      role: 'user',
      blocks: [...composeUserBlocks(text, sendContext), ...attachmentBlocks(sendContext)],
      createdAt: Math.max(startedAt, lastAt + 1),
    };
    changeMessages(conversationId, (messages) => [...withRunAnswer(messages, previousRun), question]);
    const row = findConversation(conversationId);
    const expertIdentity = sendContext.expertIdentity ?? boundHandoffIdentity(row);
    const expertNone = (!expertIdentity && !row?.expertId?.trim()) || undefined;
    const userMessageId = question.id;
    runs.change(
      conversationId,
      newRun({
        conversationId,
        userMessageId,
        userText: text,
        isAskedHere: true,
        status: 'submitting',
        startedAt,
        expertIdentity,
        expertNone,
      }),
    );
    return { conversationId, question, previousRun };
  }

  /** False if the conversation was deleted or the user changed during the send. */
  function isStillPending({ conversationId, question }: StagedTurn): boolean {
    return get().runs[conversationId]?.userMessageId === question.id;
  }

  function commitTurn({ conversationId, question }: StagedTurn, runId: string, syncInteractionId?: string): void {
    const userMessageId = userMessageIdForRunId(runId);
    publishConversation(context, conversationId);
    bindConversation(conversationId, { activeAt: question.createdAt });
    changeMessages(conversationId, (messages) =>
      messages
        // A history refresh may have added the message already.
        .filter((message) => message.id !== userMessageId)
        .map((message) =>
          message.id === question.id ? { ...message, id: userMessageId, syncInteractionId } : message,
        ),
    );
    const run = get().runs[conversationId]!;
    const status = run.status === 'submitting' ? 'running' : run.status;
    const sent = { ...run, runId, userMessageId, status, syncInteractionId };
    runs.change(conversationId, sent);
    recordAskedExpert(context, sent);
  }

  function withdrawTurn({ conversationId, question, previousRun }: StagedTurn, error: unknown, hooks: SendHooks): void {
    const isStoppedByUser = get().runs[conversationId]?.status === 'stopping';
    const { workspaceId } = bindings().of(conversationId);
    uiSendRuns().delete(conversationId);
    if (workspaceId && errorCode(error) === WORKSPACE_FOLDER_MISSING) {
      reportMissingFolder(context, workspaceId, '该任务');
    } else if (!isStoppedByUser) get().showChatSendNotice(sendNotice(error), errorCode(error));
    if (conversationId in get().stagedConversations) {
      warn(
        `[send] 首轮未获准入，撤下会话并写入已删除集合 conversationId=${conversationId} notice=${errorMessage(error).slice(0, 120)}`,
      );
      hooks.onTurnRejected?.();
      return discardConversation(context, conversationId);
    }
    changeMessages(conversationId, (messages) => messages.filter((message) => message.id !== question.id));
    runs.restore(conversationId, previousRun);
  }

  function withdrawUnsent(event: TerminalEvent): boolean {
    const { conversationId, runId = '' } = event;
    const run = get().runs[conversationId];
    if (event.type === 'done' || !event.isUnsent || !get().sendingEntries[conversationId]) return false;
    const question = { id: userMessageIdForRunId(runId), createdAt: 0 };
    const previousRun = run?.runId === runId ? undefined : run;
    const error = event.type === 'error' ? new ZarnError(event.error, event.errorCode ?? '') : undefined;
    withdrawTurn({ conversationId, question, previousRun }, error, {});
    get().returnSendingEntry(conversationId);
    return true;
  }

  async function abortConversation(conversationId = get().activeConversationId): Promise<void> {
    if (!conversationId) return;
    get().holdQueuedSends(conversationId);
    get().invalidateConversationSend(conversationId);
    const run = get().runs[conversationId];
    if (!isRunActive(run) || run.status === 'stopping') return;
    // Not through the stream, whose events are held back while a send is pending.
    beginStop(context, { type: 'stopping', conversationId });
    try {
      await zarn.chat.abort(conversationId, bindings().of(conversationId).workspaceId);
      confirmStop(context, run);
      void get().refreshQuestions();
    } catch (error) {
      warn(`chat.abort failed: ${errorMessage(error)}`);
      if (!isStopping(context, run)) return;
      // The agent is still working on the user's files, so they need to know.
      const current = get().runs[conversationId]!;
      runs.change(conversationId, { ...current, status: current.runId ? 'running' : 'submitting' });
      showToast('停止失败，任务仍在运行', 3000, { detail: friendlyIpcErrorMessage(error, '') });
    }
  }

  return {
    async reacquireFile(name) {
      const id = get().activeConversationId ?? '';
      const epoch = epochOf(id);
      if (await sendMessage(`请重新发送文件「${name}」`)) return;
      // Either the send has shown its own reason, or the user has stopped it.
      if (get().chatSendNotice || epochOf(id) !== epoch) return;
      get().showChatSendNotice('重新获取文件失败，请稍后重试');
    },
    showChatSendNotice: (chatSendNotice, chatSendNoticeCode) => set({ chatSendNotice, chatSendNoticeCode }),
    clearChatSendNotice: () => set({ chatSendNotice: undefined, chatSendNoticeCode: undefined }),
    captureConversationSendEpoch: epochOf,
    isConversationSendCurrent: (conversationId, epoch) => epochOf(conversationId) === epoch,
    whenConversationSendEnds: (conversationId) =>
      new Promise((resolve) => epochEnds.set(conversationId, () => resolve(undefined))),
    invalidateConversationSend(conversationId) {
      sendEpochs.set(conversationId, epochOf(conversationId) + 1);
      epochEnds.get(conversationId)?.();
      epochEnds.delete(conversationId);
      const { preparingSends } = get();
      if (conversationId in preparingSends) set({ preparingSends: without(preparingSends, conversationId) });
    },
    takeUiSendRun: (conversationId) => uiSendRuns().delete(conversationId),
    sendMessage,
    withdrawUnsent,
    abortConversation,
  };
}

function attachmentBlocks({ files = [], uploadedFiles = [] }: SendContext): FileBlock[] {
  return files.length > 0
    ? files.map(({ name, path }) => ({ type: 'file', name, url: path }))
    : uploadedFiles.map(blockOfUpload);
}

function sendNotice(error: unknown): string {
  const message = friendlyIpcErrorMessage(error, '');
  const known = friendlyErrorByCode(message);
  if (known) return known;
  // The agent prefixes its rejection messages with an error code.
  return message.replace(/\[(?:[A-Z][A-Z0-9_]*|\d{6})\]\s*/g, '').trim() || '发送失败，请稍后重试';
}
