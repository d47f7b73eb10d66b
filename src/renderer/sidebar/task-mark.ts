import type { Conversation } from '#shared/chat/chat';
import { type ChatRun, isRunActive, pendingApprovals } from '../chat-model/run.ts';

/** What a task wants the user to know; the most urgent comes first. */
export type TaskMark = 'waiting' | 'running' | 'failed' | 'unread';

export function taskMark({ failed, unread }: Conversation, run: ChatRun | undefined): TaskMark | undefined {
  if (isWaitingForAnswer(run)) return 'waiting';
  if (isRunActive(run)) return 'running';
  if (failed) return 'failed';
  return unread ? 'unread' : undefined;
}

/** Whether the agent has asked something that the user has yet to answer. */
export function isWaitingForAnswer(run: ChatRun | undefined): boolean {
  return isRunActive(run) && (pendingApprovals(run).length > 0 || run.askUser?.status === 'pending');
}
