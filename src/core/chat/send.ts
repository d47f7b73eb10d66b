import type { Log } from '#core/base';
import type { TaskNotifications } from '#core/desktop';
import { type FrameworkService, type PendingChatSend, type PendingChatSends, unlessCancelled } from '#core/frameworks';
import type { Turn, TurnRegister } from '#core/turns';
import type { WorkspaceRunLocks, WorkspaceService } from '#core/workspaces';
import { type Broadcast, IPC } from '#shared/bridge/contract';
import type { ChatMessage, ChatSendOptions } from '#shared/chat/chat';
import { type PermissionProfile, isPermissionProfile } from '#shared/chat/permission';
import { sendingEntryName } from '#shared/files/unsent-texts';
import { errorCode, errorMessage } from '#shared/lib/errors';
import type { AuxLlmService } from './auxiliary/aux-llm-service.ts';
import type { TurnBilling, TurnModeration } from './turn-checks.ts';

export interface SendDeps {
  log: Log;
  frameworks: FrameworkService;
  sends: PendingChatSends;
  turns: Pick<TurnRegister, 'begin' | 'list' | 'of'>;
  workspaces: WorkspaceService;
  billing: TurnBilling;
  moderation: TurnModeration;
  aux: Pick<AuxLlmService, 'autoTitle'>;
  /** Associates the agent's model calls with the turn. Returns a function that ends this. */
  trace(conversationId: string, runId: string): () => void;
  /** Prevents the folder of a running turn from being moved or deleted. */
  runLocks: Pick<WorkspaceRunLocks, 'acquireWorkspaceRunLock'>;
  /** Called with the profile that the page shows. */
  notePermission(conversationId: string, shown: PermissionProfile): void;
  /** Resolves once a restart of the local agent is over, or one that the turn needs. */
  readyAgent(turnId: string): Promise<void>;
  /** Called with the name of a text that the window has kept until now, once the agent has it. */
  noteSent(name: string): void;
  notifications: Pick<TaskNotifications, 'maybeNotifyTaskFailed'>;
  broadcast: Broadcast;
}

/** Returns the send handler: moderates the question, starts billing, locks the folder and calls the agent. */
export function createSend(deps: SendDeps) {
  const { log, frameworks, sends, workspaces, billing, moderation } = deps;

  const dispatch = async (
    send: PendingChatSend,
    turn: Turn,
    conversationId: string,
    text: string,
    options: ChatSendOptions,
  ): Promise<ChatMessage> => {
    const { framework, control } = send;
    const { id: interactionId } = turn;
    const mode = framework.id === 'cloud' ? 'cloud' : 'local';

    // A task of the phone may have a folder that is no workspace. Its files are there, so it keeps that folder here.
    const knownDir = await workspaces.resolveProjectDir(options.workspaceId, options.projectDir);
    const workspaceDir = knownDir && (await workspaces.followFolder(knownDir));
    if (workspaceDir) await workspaces.requireFolder(workspaceDir);
    const projectDir = workspaceDir ?? (await frameworks.resolveConversationProjectDir(conversationId));
    send.check();

    const sessionId = mode === 'cloud' ? frameworks.cloudSessionIdForConversation(conversationId) : undefined;
    await moderation.checkQuery({ conversationId, sessionId, mode, query: text, interactionId });
    send.check();

    if (mode === 'local') turn.own(deps.trace(conversationId, interactionId));
    await billing.startInteraction(conversationId, text, {
      interactionId,
      requestFrom: mode === 'local' ? 'pelvoDevu' : 'openzarn',
      ...(mode === 'cloud' && { traceId: interactionId }),
    });
    turn.own((ending) =>
      billing.endInteraction(conversationId, ending === 'done' ? 'FINISH' : 'FAILED', interactionId, turn.syncId),
    );
    send.check();

    moderation.beginRun({ turn, conversationId, sessionId, mode });

    if (mode === 'local' && projectDir) {
      const unlock = await deps.runLocks.acquireWorkspaceRunLock(interactionId, projectDir);
      if (unlock) turn.own(unlock);
      send.check();
    }

    if (mode === 'local') await unlessCancelled(deps.readyAgent(interactionId), control.signal);
    send.check();

    send.dispatched = true;
    const message = await framework.chat.send(conversationId, text, { ...options, projectDir, interactionId }, control);
    turn.accept();
    turn.syncId = message.syncInteractionId;
    send.check();
    if (moderation.currentSeq(conversationId) === 1) {
      const attachmentNames = options.attachments?.map(({ name }) => name);
      void deps.aux.autoTitle(conversationId, text, true, attachmentNames);
    }
    // The cloud lists a turn only after its first report, so until then a crash would lose the question.
    if (mode === 'cloud') await frameworks.getCloudStore().flush();
    deps.noteSent(sendingEntryName(conversationId));
    return message;
  };

  return async (conversationId: string, text: string, options: ChatSendOptions): Promise<ChatMessage> => {
    if (typeof conversationId !== 'string' || !conversationId || typeof text !== 'string') {
      throw new Error('任务或内容无效');
    }
    if (!isPermissionProfile(options?.permissionProfile)) throw new Error('缺少权限模式');
    deps.notePermission(conversationId, options.permissionProfile);

    const send = sends.begin(conversationId, frameworks.conversationFramework(conversationId).framework);
    const runId = send.control.requestId;
    const turn = deps.turns.begin({ id: runId, starter: 'window', conversationId, text });
    const audit = { event: 'conversation.send', source: 'renderer' as const, conversationId, requestId: runId };
    try {
      await send.ready;
      send.check();
      log.writeAudit({
        ...audit,
        result: 'started',
        details: { messageLength: text.length, model: options.model, workspaceId: options.workspaceId },
      });
      return await dispatch(send, turn, conversationId, text, options);
    } catch (thrown) {
      const { aborted, reason } = send.control.signal;
      const error: unknown = aborted ? reason : thrown;
      turn.end('error');
      moderation.endRun(runId);
      // Push the end too: a window that has reloaded since the request won't receive the rejection.
      const code = errorCode(error);
      const failure = { type: 'error', error: errorMessage(error), errorCode: code } as const;
      const end = code === 'FRAMEWORK_CANCELLED' ? ({ type: 'aborted' } as const) : failure;
      deps.broadcast(IPC.chat.stream, { ...end, conversationId, runId, isUnsent: true });
      // If the phone has asked at the same moment, the task goes on, and the question follows.
      const isOver = deps.turns.of(conversationId).length === 0;
      if (end.type === 'error' && isOver) void deps.notifications.maybeNotifyTaskFailed(conversationId);
      log.writeAudit({ ...audit, result: 'failed', errorCode: code ?? 'SEND_FAILED' });
      throw error;
    } finally {
      send.finish();
    }
  };
}
