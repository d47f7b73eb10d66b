import { resolveCallGoal } from '#shared/chat/approval-goal';
import type { EventOf } from '#shared/chat/events';
import type { DesktopPresence } from '#shell';
import { ApprovalQueues } from './approval-queues.ts';
import {
  type NotificationCopy,
  TASK_COMPLETE_COPY,
  buildApprovalAttentionCopy,
  buildAskUserAttentionCopy,
  buildMobileMessageNotifyCopy,
} from './copy.ts';

export interface TaskNotificationsDeps {
  presence: Pick<DesktopPresence, 'notify' | 'flashWindow'>;
  window: { isForeground(): Promise<boolean> };
  windowPid(): number | undefined;
}

const TASK_COMPLETE_DEDUPE_MS = 3000;
const TASK_ATTENTION_DEDUPE_MS = 2000;
const MOBILE_NOTIFY_DEDUPE_MS = 2000;

/** Notifies about task results while the window is unfocused, once per burst. */
export class TaskNotifications {
  readonly #deps: TaskNotificationsDeps;
  readonly #approvals = new ApprovalQueues();
  /** Time of the last notification, by conversation id. */
  readonly #lastNotifiedAt = new Map<string, number>();
  readonly #lastAttentionNotifyAt = new Map<string, number>();
  readonly #lastMobileNotifyAt = new Map<string, number>();

  constructor(deps: TaskNotificationsDeps) {
    this.#deps = deps;
  }

  maybeNotifyTaskComplete(conversationId: string): Promise<void> {
    return this.#notify(conversationId, this.#lastNotifiedAt, TASK_COMPLETE_DEDUPE_MS, () => TASK_COMPLETE_COPY);
  }

  /** Notifies that the agent is waiting for an approval or an answer. */
  maybeNotifyTaskAttention(event: EventOf<'approval' | 'ask-user'>): Promise<void> {
    const { conversationId } = event;
    if (event.type === 'approval') {
      const { id, expiresAtMs } = event.approval;
      this.#approvals.trackApprovalQueued(conversationId, id, expiresAtMs);
    }
    return this.#notify(conversationId, this.#lastAttentionNotifyAt, TASK_ATTENTION_DEDUPE_MS, () =>
      this.#attentionCopy(event),
    );
  }

  maybeNotifyMobileMessage(conversationId: string, text: string, deviceType?: string): Promise<void> {
    return this.#notify(conversationId, this.#lastMobileNotifyAt, MOBILE_NOTIFY_DEDUPE_MS, () =>
      buildMobileMessageNotifyCopy(deviceType, text),
    );
  }

  /** Call when a turn ends: its approvals are no longer pending. */
  clearAttentionQueues(conversationId: string): void {
    this.#approvals.clear(conversationId);
  }

  #attentionCopy(event: EventOf<'approval' | 'ask-user'>): NotificationCopy {
    if (event.type === 'ask-user') {
      const { questions } = event.prompt;
      return buildAskUserAttentionCopy({ firstQuestion: questions[0]?.question, questionCount: questions.length });
    }
    const { id, presentation } = event.approval;
    const { index, total } = this.#approvals.approvalQueuePosition(event.conversationId, id, Date.now());
    return buildApprovalAttentionCopy({
      goal: resolveCallGoal(presentation),
      skillName: presentation.skillName,
      queueIndex: index,
      queueTotal: total,
    });
  }

  async #notify(
    conversationId: string,
    lastAt: Map<string, number>,
    dedupeMs: number,
    buildCopy: () => NotificationCopy,
  ): Promise<void> {
    const { presence, window, windowPid } = this.#deps;
    // If the focus state is unknown, notify anyway.
    if (!conversationId || (await window.isForeground().catch(() => false))) return;
    const now = Date.now();
    if (now - (lastAt.get(conversationId) ?? -Infinity) < dedupeMs) return;
    lastAt.set(conversationId, now);
    presence.notify({ ...buildCopy(), key: conversationId });
    const pid = windowPid();
    if (pid) presence.flashWindow(pid);
  }
}
