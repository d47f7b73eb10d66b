import type { UserArea } from '#core/base';
import { resolveCallGoal } from '#shared/chat/approval-goal';
import type { EventOf } from '#shared/chat/events';
import type { DesktopPresence } from '#shell';
import {
  type NotificationCopy,
  TASK_COMPLETE_COPY,
  TASK_FAILED_COPY,
  buildApprovalAttentionCopy,
  buildAskUserAttentionCopy,
  buildMobileMessageNotifyCopy,
} from './copy.ts';

export interface TaskNotificationsDeps {
  presence: Pick<DesktopPresence, 'notify' | 'clearNotifications' | 'flashWindow'>;
  window: { isForeground(): Promise<boolean> };
  windowPid(): number | undefined;
}

const TASK_COMPLETE_DEDUPE_MS = 3000;
const TASK_ATTENTION_DEDUPE_MS = 2000;
const MOBILE_NOTIFY_DEDUPE_MS = 2000;

/** Notifies about task results while the window is unfocused, once per burst. */
export class TaskNotifications implements UserArea {
  readonly #deps: TaskNotificationsDeps;
  /** Time of the last notification, by conversation id. It doesn't change with the computer's clock. */
  readonly #lastNotifiedAt = new Map<string, number>();
  readonly #lastFailureAt = new Map<string, number>();
  readonly #lastAttentionNotifyAt = new Map<string, number>();
  readonly #lastMobileNotifyAt = new Map<string, number>();
  #isSignedIn = false;

  constructor(deps: TaskNotificationsDeps) {
    this.#deps = deps;
  }

  async enter(): Promise<void> {
    this.#isSignedIn = true;
  }

  /** Signing out and quitting end the running tasks, which is no news to the user. */
  async leave(): Promise<void> {
    this.#isSignedIn = false;
    // They may quote the user's tasks.
    this.#deps.presence.clearNotifications();
  }

  maybeNotifyTaskComplete(conversationId: string): Promise<void> {
    return this.#notify(conversationId, this.#lastNotifiedAt, TASK_COMPLETE_DEDUPE_MS, () => TASK_COMPLETE_COPY);
  }

  /** Apart from the other one, because the next message of a queue may fail as soon as the last one is done. */
  maybeNotifyTaskFailed(conversationId: string): Promise<void> {
    return this.#notify(conversationId, this.#lastFailureAt, TASK_COMPLETE_DEDUPE_MS, () => TASK_FAILED_COPY);
  }

  /**
   * Notifies that the agent is waiting for an approval or an answer. `openApprovals` returns the ids of all approvals
   * that wait in the conversation, oldest first.
   */
  maybeNotifyTaskAttention(event: EventOf<'approval' | 'ask-user'>, openApprovals: () => string[]): Promise<void> {
    return this.#notify(event.conversationId, this.#lastAttentionNotifyAt, TASK_ATTENTION_DEDUPE_MS, () =>
      attentionCopy(event, openApprovals()),
    );
  }

  maybeNotifyMobileMessage(conversationId: string, text: string, deviceType?: string): Promise<void> {
    return this.#notify(conversationId, this.#lastMobileNotifyAt, MOBILE_NOTIFY_DEDUPE_MS, () =>
      buildMobileMessageNotifyCopy(deviceType, text),
    );
  }

  async #notify(
    conversationId: string,
    lastAt: Map<string, number>,
    dedupeMs: number,
    buildCopy: () => NotificationCopy,
  ): Promise<void> {
    const { presence, window, windowPid } = this.#deps;
    // If the focus state is unknown, notify anyway.
    if (!conversationId || (await window.isForeground().catch(() => false)) || !this.#isSignedIn) return;
    const now = performance.now();
    if (now - (lastAt.get(conversationId) ?? -Infinity) < dedupeMs) return;
    lastAt.set(conversationId, now);
    presence.notify({ ...buildCopy(), key: conversationId });
    const pid = windowPid();
    if (pid) presence.flashWindow(pid);
  }
}

function attentionCopy(event: EventOf<'approval' | 'ask-user'>, openApprovals: string[]): NotificationCopy {
  if (event.type === 'ask-user') {
    const { questions } = event.prompt;
    return buildAskUserAttentionCopy({ firstQuestion: questions[0]?.question, questionCount: questions.length });
  }
  const { id, presentation } = event.approval;
  const { callGoal, commandPreview, toolName, skillName } = presentation;
  return buildApprovalAttentionCopy({
    // The system keeps notifications, so secrets stay masked.
    goal: callGoal ? `助手的说明：${callGoal}` : resolveCallGoal({ toolName, commandPreview }),
    skillName,
    // It may have been answered in the meantime.
    queueIndex: Math.max(1, openApprovals.indexOf(id) + 1),
    queueTotal: Math.max(1, openApprovals.length),
  });
}
