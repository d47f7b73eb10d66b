import { fieldsOf, textOf } from '#shared/lib/fields';
import { userMessageIdForRunId } from '../chat-model/message-ids.ts';
import type { ChatRun } from '../chat-model/run.ts';
import type { AskedExpert } from '../chat-model/turn-expert.ts';
import type { StoreContext } from './context.ts';
import { isTeamConversation } from './conversation-rows.ts';
import { buildExpertIdentityForSend } from './experts/expert-for-send.ts';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';

export const ASKED_EXPERTS_KEY = 'zarn.asked-experts';
const MAX_ENTRIES = 2000;

export interface AskedExpertsSlice {
  /**
   * Whom each question went to, by its message id, in insertion order. The agent's history doesn't tell. The default
   * assistant is recorded only where a team has worked.
   */
  askedExperts: Record<string, AskedExpert>;
}

type Question = Pick<ChatRun, 'conversationId' | 'userMessageId' | 'expertIdentity' | 'expertNone'>;

export function recordAskedExpert(
  { storage, get, set, findConversation }: StoreContext,
  { conversationId, userMessageId, expertIdentity, expertNone }: Question,
): void {
  const conversation = findConversation(conversationId);
  if (!expertIdentity && !(expertNone && isTeamConversation(conversation))) return;
  const { expertId: id, expertType } = conversation ?? {};
  const asked = expertIdentity ? { id, name: expertIdentity.name, isTeam: expertType === 'team' } : {};
  const entries = Object.entries({ ...get().askedExperts, [userMessageId]: asked });
  const askedExperts = Object.fromEntries(entries.slice(-MAX_ENTRIES));
  set({ askedExperts });
  writeStored(storage, ASKED_EXPERTS_KEY, askedExperts);
}

/** For a turn that this window hasn't started, such as one of the phone's: its question went to the task's expert. */
export function recordQuestionFromElsewhere(
  context: StoreContext,
  { conversationId, runId }: { conversationId: string; runId?: string },
): void {
  const userMessageId = runId && userMessageIdForRunId(runId);
  if (!userMessageId || userMessageId in context.get().askedExperts) return;
  const conversation = context.findConversation(conversationId);
  const expert = context.experts().byId(conversation?.expertId);
  const expertIdentity = buildExpertIdentityForSend(conversation, expert);
  const question = { conversationId, userMessageId };
  if (expertIdentity) recordAskedExpert(context, { ...question, expertIdentity });
  else if (!conversation?.expertId) recordAskedExpert(context, { ...question, expertNone: true });
}

export function readAskedExperts(storage: PageStorage): Record<string, AskedExpert> {
  const stored = Object.entries(fieldsOf(readStored(storage, ASKED_EXPERTS_KEY)));
  return Object.fromEntries(
    stored.map(([questionId, value]) => {
      const { id, name, isTeam } = fieldsOf(value);
      return [questionId, { id: textOf(id), name: textOf(name), isTeam: isTeam === true }];
    }),
  );
}
