import type { Log } from '#core/base';
import type { TaskNotifications } from '#core/desktop';
import type { TurnRegister } from '#core/turns';
import type { ConversationArtifactService } from '#core/workspaces';
import { type Broadcast, IPC } from '#shared/bridge/contract';
import type { MissedMark, OpenTurn } from '#shared/chat/chat';
import {
  type EventOf,
  type FrameworkEvent,
  type TerminalEvent,
  type TurnStreamEvent,
  isTerminalEvent,
} from '#shared/chat/events';
import type { MissedEvents } from './missed-events.ts';
import type { TurnModeration } from './turn-checks.ts';

export interface EventSinkDeps {
  log: Log;
  moderation: TurnModeration;
  notifications: Pick<
    TaskNotifications,
    'maybeNotifyTaskComplete' | 'maybeNotifyTaskFailed' | 'maybeNotifyTaskAttention'
  >;
  broadcast: Broadcast;
  turns: Pick<TurnRegister, 'get' | 'observe' | 'of'>;
  missed: MissedEvents;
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

function moderationText(event: TurnStreamEvent): string {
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

type TurnEnd = TerminalEvent & { runId: string };

function markOfMissedEnd(event: TurnEnd): Omit<MissedMark, 'conversationId'> {
  if (event.type !== 'error') return { mark: 'unread' };
  const { runId, error, errorCode } = event;
  return { mark: 'failed', failure: { runId, error, errorCode, at: Date.now() } };
}

/**
 * Tells why a turn ends before its last event does. The window keeps the first reason. If it is late, the user has been
 * notified that the task is complete, and no second notification contradicts that.
 */
export function showRefusal(
  { broadcast, missed, notifications }: Pick<EventSinkDeps, 'broadcast' | 'missed' | 'notifications'>,
  event: EventOf<'error'> & { runId: string },
  isLate = false,
): void {
  broadcast(IPC.chat.stream, event);
  missed.noteMark(event.conversationId, markOfMissedEnd(event));
  if (!isLate) void notifications.maybeNotifyTaskFailed(event.conversationId);
}

/** Handles framework events: keeps the turns' states, and forwards what content safety allows to the window. */
export function createEventSink(deps: EventSinkDeps): (event: FrameworkEvent) => void {
  const { log, turns, moderation, notifications, broadcast, artifacts, missed } = deps;

  const noteEnd = ({ type, conversationId, runId }: TurnEnd) => {
    artifacts.noteTurnEnd(conversationId);
    log.writeAudit({
      ...AUDIT_BY_END[type],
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

  const forward = (event: TurnStreamEvent, ended: OpenTurn | undefined) => {
    if (isTerminalEvent(event)) {
      const release = (allowed: boolean) => {
        if (!allowed) return;
        broadcast(IPC.chat.stream, event);
        if (event.type !== 'aborted') {
          missed.noteMark(event.conversationId, markOfMissedEnd(event));
          if (ended) missed.noteTurn({ ...ended, hasFailed: event.type === 'error' });
        }
        if (event.type === 'done') void notifications.maybeNotifyTaskComplete(event.conversationId);
        if (event.type === 'error') void notifications.maybeNotifyTaskFailed(event.conversationId);
      };
      if (moderation.gateTerminalEvent(event.runId, release)) release(true);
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
      void notifications.maybeNotifyTaskAttention(event, () =>
        turns.of(event.conversationId).flatMap(({ openApprovals }) => openApprovals),
      );
    }
    if (event.type === 'file') artifacts.noteLiveFileBlock(event.conversationId, event.block);
    broadcast(IPC.chat.stream, event);
  };

  return (event) => {
    const runId = 'runId' in event ? event.runId : undefined;
    // Read now, because the turn is about to leave the register.
    const ended = isTerminalEvent(event) ? turns.get(event.runId)?.describe() : undefined;
    turns.observe(event);
    if (isTerminalEvent(event)) noteEnd(event);
    if (runId !== undefined && moderation.isRejected(runId)) {
      if (isTerminalEvent(event)) moderation.endRun(runId);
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
      case 'topic-sync': {
        const { type: _, ...update } = event;
        broadcast(IPC.chat.topicSync, update);
        return;
      }
      case 'task-changed':
        broadcast(IPC.cron.changed, null);
        return;
      case 'task-notice':
        missed.noteTask(event.notice);
        broadcast(IPC.cron.noticed, null);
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
    if (text && runId !== undefined) moderation.observeStreamText(runId, text);
    // The window may apply it much later, but shows it among the replies of a team's members, which carry their time.
    forward(event.type === 'tool' ? { timestamp: Date.now(), ...event } : event, ended);
  };
}
