import type { ExpertRecord } from '#shared/skills/experts';
import { zarn } from '../bridge/zarn.ts';
import { composerDraftKey } from '../store/composer-drafts.ts';
import { useAppStore, useExpertStore } from '../store/index.ts';

/** Whether the user has written something in the composer, which an expert's default prompt must not replace. */
export function hasOwnText(conversationId?: string): boolean {
  const text = useAppStore.getState().composerDrafts[composerDraftKey(conversationId)]?.text.trim();
  const { experts, summonedExperts, pendingExpert } = useExpertStore.getState();
  // The gallery's prompts may differ from those of the installed package.
  const known = [...experts, ...Object.values(summonedExperts), pendingExpert];
  return Boolean(text) && !known.some((expert) => expert?.quickPrompts[0]?.trim() === text);
}

export async function unbindExpert(conversationId: string): Promise<void> {
  await zarn.experts.unload(conversationId);
  const { setConversationExpert, refreshConversations } = useAppStore.getState();
  setConversationExpert(conversationId);
  void refreshConversations();
}

/** A single expert is loaded at once. A team replaces the current expert, and is loaded with the next message. */
export async function bindExpert(conversationId: string, expert: ExpertRecord): Promise<void> {
  const { conversations, setConversationExpert } = useAppStore.getState();
  const { setPendingTeam, recordExpertUse } = useExpertStore.getState();
  const boundId = conversations.find(({ id }) => id === conversationId)?.expertId;
  if (expert.type === 'team') {
    if (boundId === expert.id) return;
    if (boundId) await unbindExpert(conversationId);
    setPendingTeam(conversationId, expert);
  } else {
    const { type = expert.type, teamName } = await zarn.experts.load(conversationId, expert.id, expert.type);
    setConversationExpert(conversationId, expert.id, type, teamName);
    setPendingTeam(conversationId, null);
  }
  recordExpertUse(expert.id);
}
