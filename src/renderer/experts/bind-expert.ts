import type { ExpertRecord } from '#shared/skills/experts';
import { zarn } from '../bridge/zarn.ts';
import { useAppStore, useExpertStore } from '../store/index.ts';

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
  if (expert.type === 'team') {
    if (conversations.find(({ id }) => id === conversationId)?.expertId) await unbindExpert(conversationId);
    setPendingTeam(conversationId, expert);
  } else {
    const { type = expert.type, teamName } = await zarn.experts.load(conversationId, expert.id);
    setConversationExpert(conversationId, expert.id, type, teamName);
    setPendingTeam(conversationId, null);
  }
  recordExpertUse(expert.id);
}
