import type { Conversation } from '#shared/chat/chat';
import { type ChatRun, isRunActive, pendingApprovals } from '../chat-model/run.ts';
import type { AppState } from '../store/app-store.ts';
import { isUntitledPhoneTopic } from '../store/sidebar-groups.ts';

/** A task's status indicator, in order of priority. */
export type TaskMark = 'waiting' | 'running' | 'failed' | 'unread';

export function taskMark({ failed, unread }: Conversation, run: ChatRun | undefined): TaskMark | undefined {
  if (isWaitingForAnswer(run)) return 'waiting';
  if (isRunActive(run)) return 'running';
  if (failed) return 'failed';
  return unread ? 'unread' : undefined;
}

/** Whether an approval or a question is waiting for the user. */
export function isWaitingForAnswer(run: ChatRun | undefined): boolean {
  return isRunActive(run) && (pendingApprovals(run).length > 0 || run.askUser?.status === 'pending');
}

/** The listed tasks that wait for the user while another one or none is open. */
export function tasksWaitingElsewhere({ conversations, runs, activeConversationId }: AppState): Conversation[] {
  return conversations.filter(
    (task) => task.id !== activeConversationId && isWaitingForAnswer(runs[task.id]) && !isUntitledPhoneTopic(task),
  );
}
