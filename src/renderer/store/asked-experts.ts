import { fieldsOf, textOf } from '#shared/lib/fields';
import type { ChatRun } from '../chat-model/run.ts';
import type { AskedExpert } from '../chat-model/turn-expert.ts';
import type { StoreContext } from './context.ts';
import { isTeamConversation } from './conversation-rows.ts';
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

export function recordAskedExpert(
  { storage, get, set, findConversation }: StoreContext,
  { conversationId, userMessageId, expertIdentity, expertNone }: ChatRun,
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

export function readAskedExperts(storage: PageStorage): Record<string, AskedExpert> {
  const stored = Object.entries(fieldsOf(readStored(storage, ASKED_EXPERTS_KEY)));
  return Object.fromEntries(
    stored.map(([questionId, value]) => {
      const { id, name, isTeam } = fieldsOf(value);
      return [questionId, { id: textOf(id), name: textOf(name), isTeam: isTeam === true }];
    }),
  );
}
