import type { Log } from '#core/base';
import { type FrameworkService, type PendingChatSend, type PendingChatSends, unlessCancelled } from '#core/frameworks';
import type { WorkspaceRunLocks, WorkspaceService } from '#core/workspaces';
import { type Broadcast, IPC } from '#shared/bridge/contract';
import type { ChatMessage, ChatSendOptions, OpenTurn } from '#shared/chat/chat';
import { runKeyFromMessageId } from '#shared/chat/message-order';
import { type PermissionProfile, isPermissionProfile } from '#shared/chat/permission';
import { errorCode, errorMessage } from '#shared/lib/errors';
import type { AuxLlmService } from './auxiliary/aux-llm-service.ts';
import type { EventSinkDeps } from './event-sink.ts';
import type { TurnBilling, TurnModeration } from './turn-checks.ts';

export interface SendDeps {
  log: Log;
  frameworks: FrameworkService;
  sends: PendingChatSends;
  workspaces: WorkspaceService;
  billing: TurnBilling;
  moderation: TurnModeration;
  aux: Pick<AuxLlmService, 'autoTitle'>;
  /** Associates the agent's model calls with the turn. */
  setTrace(conversationId: string, runId: string): void;
  clearTrace: EventSinkDeps['clearTrace'];
  /** Prevent the folder of a running turn from being moved or deleted. */
  runLocks: WorkspaceRunLocks;
  /** Running turns by run id, so that a reopened window can restore them. */
  openTurns: Map<string, OpenTurn>;
  /** Lowers the profile to the user's last choice for the conversation. */
  limitPermission(conversationId: string, requested: PermissionProfile): PermissionProfile;
  /** Resolves once a restart of the local agent is over. */
  waitForAgentRestart(): Promise<void>;
  broadcast: Broadcast;
}

type Undo = () => void | Promise<void>;

/** Returns the send handler: moderates the question, starts billing, locks the folder and calls the agent. */
export function createSend(deps: SendDeps) {
  const { log, frameworks, sends, workspaces, billing, moderation } = deps;

  const dispatch = async (
    send: PendingChatSend,
    conversationId: string,
    text: string,
    options: ChatSendOptions,
    undo: Undo[],
  ): Promise<ChatMessage> => {
    const { framework, control } = send;
    const interactionId = control.requestId;
    const mode = framework.id === 'cloud' ? 'cloud' : 'local';

    // A task of the phone may have a folder that is no workspace. Its files are there, so it keeps that folder here.
    const projectDir =
      (await workspaces.resolveProjectDir(options.workspaceId, options.projectDir)) ??
      (await frameworks.resolveConversationProjectDir(conversationId));
    send.check();

    const sessionId = mode === 'cloud' ? frameworks.cloudSessionIdForConversation(conversationId) : undefined;
    await moderation.checkQuery({ conversationId, sessionId, mode, query: text, interactionId });
    send.check();

    if (mode === 'local') {
      deps.setTrace(conversationId, interactionId);
      undo.push(() => deps.clearTrace(conversationId, interactionId));
    }
    await billing.startInteraction(conversationId, text, {
      interactionId,
      requestFrom: mode === 'local' ? 'pelvoDevu' : 'openzarn',
      ...(mode === 'cloud' && { traceId: interactionId }),
    });
    // Not awaited: an unreachable billing service would delay the send's error.
    undo.push(() => void billing.failStartedInteraction(undefined, interactionId));
    send.check();

    const turn = { conversationId, runId: interactionId };
    moderation.beginRun({ ...turn, sessionId, mode });
    undo.push(() => moderation.endRun(turn));

    if (mode === 'local' && projectDir && (await deps.runLocks.acquireWorkspaceRunLock(interactionId, projectDir))) {
      undo.push(() => deps.runLocks.releaseWorkspaceRunLock(interactionId));
      send.check();
    }

    if (mode === 'local') await unlessCancelled(deps.waitForAgentRestart(), control.signal);
    send.check();

    const permissionProfile = deps.limitPermission(conversationId, options.permissionProfile);
    send.dispatched = true;
    const message = await framework.chat.send(
      conversationId,
      text,
      { ...options, permissionProfile, projectDir, interactionId },
      control,
    );
    send.check();
    // The window knows a cloud turn by its task id, and looks up the turn's cost under that id.
    billing.rememberRoundAlias(conversationId, interactionId, runKeyFromMessageId(message.id) ?? message.id);
    if (message.syncInteractionId) moderation.attachRunSyncId(turn, message.syncInteractionId);
    if (moderation.currentSeq(conversationId) === 1) {
      const attachmentNames = options.attachments?.map(({ name }) => name);
      void deps.aux.autoTitle(conversationId, text, true, attachmentNames);
    }
    // The cloud lists a turn only after its first report, so until then a crash would lose the question.
    if (mode === 'cloud') await frameworks.getCloudStore().flush();
    return message;
  };

  return async (conversationId: string, text: string, options: ChatSendOptions): Promise<ChatMessage> => {
    if (typeof conversationId !== 'string' || !conversationId || typeof text !== 'string') {
      throw new Error('任务或内容无效');
    }
    if (!isPermissionProfile(options?.permissionProfile)) throw new Error('缺少权限模式');

    const send = sends.begin(conversationId, frameworks.conversationFramework(conversationId).framework);
    const runId = send.control.requestId;
    const undo: Undo[] = [];
    const audit = { event: 'conversation.send', source: 'renderer' as const, conversationId, requestId: runId };
    deps.openTurns.set(runId, { conversationId, runId, startedAt: Date.now(), text });
    try {
      await send.ready;
      send.check();
      log.writeAudit({
        ...audit,
        result: 'started',
        details: { messageLength: text.length, model: options.model, workspaceId: options.workspaceId },
      });
      return await dispatch(send, conversationId, text, options, undo);
    } catch (error) {
      for (const step of undo.reverse()) await step();
      deps.openTurns.delete(runId);
      // Push the error too: a window that has reloaded since the request won't receive the rejection.
      const code = errorCode(error);
      const failure = { error: errorMessage(error), errorCode: code };
      deps.broadcast(IPC.chat.stream, { type: 'error', conversationId, runId, ...failure });
      log.writeAudit({ ...audit, result: 'failed', errorCode: code ?? 'SEND_FAILED' });
      throw error;
    } finally {
      send.finish();
    }
  };
}
