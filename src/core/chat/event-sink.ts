import type { Log } from '#core/base';
import type { TaskNotifications } from '#core/desktop';
import type { ConversationArtifactService, WorkspaceRunLocks } from '#core/workspaces';
import { type Broadcast, IPC } from '#shared/bridge/contract';
import type { MissedMark, OpenTurn } from '#shared/chat/chat';
import {
  type ChatStreamEvent,
  type EventOf,
  type FrameworkEvent,
  type TerminalEvent,
  isTerminalEvent,
} from '#shared/chat/events';
import { runKeyFromMessageId } from '#shared/chat/message-order';
import type { MissedMarks } from './missed-marks.ts';
import type { TurnBilling, TurnModeration, TurnRef } from './turn-checks.ts';

export interface EventSinkDeps {
  log: Log;
  billing: TurnBilling;
  moderation: TurnModeration;
  notifications: Pick<
    TaskNotifications,
    'maybeNotifyTaskComplete' | 'maybeNotifyTaskAttention' | 'clearAttentionQueues'
  >;
  broadcast: Broadcast;
  clearTrace(conversationId: string, runId?: string): void;
  openTurns: Map<string, OpenTurn>;
  missedMarks: Pick<MissedMarks, 'add' | 'take'>;
  runLocks: Pick<WorkspaceRunLocks, 'releaseWorkspaceRunLock'>;
  artifacts: Pick<ConversationArtifactService, 'noteLiveFileBlock' | 'noteTurnEnd' | 'invalidate'>;
  /** 0 while the application runs in the tray. */
  windowCount(): number;
}

const AUDIT_BY_END = {
  done: { event: 'conversation.complete', result: 'success' },
  error: { event: 'conversation.failed', result: 'failed', errorCode: 'STREAM_ERROR' },
  aborted: { event: 'conversation.abort', result: 'cancelled' },
} as const;

function serialise(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'string' ? value : (JSON.stringify(value) ?? '');
}

function moderationText(event: ChatStreamEvent): string {
  switch (event.type) {
    case 'delta':
      return event.text;
    case 'thinking':
      return event.delta ?? event.text ?? '';
    case 'tool':
      return extractToolModerationText(event);
    default:
      return '';
  }
}

function extractToolModerationText(event: EventOf<'tool'>): string {
  return [event.toolName, serialise(event.input), serialise(event.output)].filter(Boolean).join('\n');
}

/** Returns the event's turn, or undefined if the event doesn't belong to a conversation. */
function turnOf(event: FrameworkEvent): TurnRef | undefined {
  if (event.type === 'team') return event.event;
  if (event.type === 'done') return endedTurn(event);
  return 'conversationId' in event && event.conversationId ? (event as TurnRef) : undefined;
}

/** The end of a cloud turn names its run only in the id of its message. */
function endedTurn(event: TerminalEvent): TurnRef {
  const { conversationId, runId } = event;
  const message = event.type === 'done' ? event.message : undefined;
  return { conversationId, runId: runId ?? (message && runKeyFromMessageId(message.id)) };
}

function markOfMissedEnd(event: TerminalEvent): Omit<MissedMark, 'conversationId'> {
  if (event.type !== 'error') return { mark: 'unread' };
  const { runId, error, errorCode } = event;
  return { mark: 'failed', ...(runId && { failure: { runId, error, errorCode, at: Date.now() } }) };
}

/** Handles framework events: releases a turn's resources when it ends, and forwards events to the window. */
export function createEventSink(deps: EventSinkDeps): (event: FrameworkEvent) => void {
  const { log, billing, moderation, notifications, broadcast, clearTrace, openTurns, runLocks, artifacts } = deps;

  const endTurn = (event: TerminalEvent) => {
    const { conversationId, runId } = endedTurn(event);
    // A cloud turn can end without naming its run. Sends go out in order, so it is the oldest open one.
    if (!runId && event.type !== 'aborted') {
      const oldest = [...openTurns.values()].find((turn) => turn.conversationId === conversationId);
      if (oldest) openTurns.delete(oldest.runId);
    }
    if (runId) {
      openTurns.delete(runId);
      runLocks.releaseWorkspaceRunLock(runId);
    }
    clearTrace(conversationId, runId);
    notifications.clearAttentionQueues(conversationId);
    artifacts.noteTurnEnd(conversationId);
    void billing.endInteraction(conversationId, event.type === 'done' ? 'FINISH' : 'FAILED', runId);
    log.writeAudit({
      ...AUDIT_BY_END[event.type],
      source: 'main',
      conversationId,
      requestId: runId,
      details: { terminal: true },
    });
  };

  /** Continues the log trail that begins where the framework receives a question. */
  const logCard = (event: EventOf<'approval' | 'ask-user' | 'hitl-resolved'>, itemId: string) => {
    const { type, conversationId, runId } = event;
    const item = `run_id=${runId || '(empty)'} item_id=${itemId}${type === 'hitl-resolved' ? ` kind=${event.kind}` : ''}`;
    log.info(
      `[GUI_AGENT_DIAG] phase=MAIN_IPC_BROADCAST event_type=${type} conversation_id=${conversationId} ${item}` +
        ` window_count=${deps.windowCount()}`,
      { conversationId, requestId: runId },
    );
  };

  const forward = (event: ChatStreamEvent) => {
    if (isTerminalEvent(event)) {
      const release = (allowed: boolean) => {
        if (!allowed) return;
        broadcast(IPC.chat.stream, event);
        if (deps.windowCount() === 0 && event.type !== 'aborted') {
          deps.missedMarks.add(event.conversationId, markOfMissedEnd(event));
        }
        if (event.type === 'done') void notifications.maybeNotifyTaskComplete(event.conversationId);
      };
      if (moderation.gateTerminalEvent(endedTurn(event), release)) release(true);
      return;
    }
    if (event.type === 'hitl-resolved') logCard(event, event.interruptId);
    if (event.type === 'approval' || event.type === 'ask-user') {
      const itemId = event.type === 'approval' ? event.approval.id : event.prompt.id;
      log.writeAudit({
        event: event.type === 'approval' ? 'approval.request' : 'ask-user.prompt',
        source: 'main',
        result: 'started',
        conversationId: event.conversationId,
        requestId: event.runId,
        target: { type: event.type, id: itemId },
      });
      logCard(event, itemId);
      void notifications.maybeNotifyTaskAttention(event);
    }
    if (event.type === 'file') artifacts.noteLiveFileBlock(event.conversationId, event.block);
    broadcast(IPC.chat.stream, event);
  };

  return (event) => {
    if (isTerminalEvent(event)) endTurn(event);
    const turn = turnOf(event);
    if (turn && moderation.isRejected(turn)) {
      if (isTerminalEvent(event)) moderation.endRun(turn);
      return;
    }
    switch (event.type) {
      case 'conversation-changed':
        if (event.conversationId) artifacts.invalidate(event.conversationId);
        broadcast(IPC.chat.changed, {
          conversationId: event.conversationId ?? '',
          ...(event.markUnread === false && { markUnread: false }),
          ...(event.cron === true && { cron: true }),
        });
        return;
      case 'round-cost': {
        const { conversationId, runId, consumedPoints, syncInteractionId } = event;
        const cost = { conversationId, interactionId: runId, consumedPoints, at: Date.now() };
        broadcast(IPC.billing.roundCost, { ...cost, ...(syncInteractionId && { syncInteractionId }) });
        return;
      }
      case 'task-changed':
        broadcast(IPC.cron.changed, null);
        return;
      // Only the phone relay follows this one.
      case 'cron-changed':
        return;
      case 'team':
        broadcast(IPC.experts.teamEvent, event.event);
        return;
      case 'workspace-diff': {
        const { watchId, kind, payload } = event;
        broadcast(IPC.chat.workspaceDiff, { watchId, kind, payload });
        return;
      }
    }
    const text = moderationText(event);
    if (text) moderation.observeStreamText(event, text);
    forward(event);
  };
}
