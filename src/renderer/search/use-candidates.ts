import { useMemo } from 'react';
import type { Conversation } from '#shared/chat/chat';
import { envOfConversation } from '#shared/chat/conversation-ids';
import { useAppStore } from '../store/index.ts';
import { conversationWorkspaceLabel, isUntitledPhoneTopic } from '../store/sidebar-groups.ts';

export interface Candidate {
  conversation: Conversation;
  workspaceLabel: string;
}

/** The listed tasks by id, newest first, without those whose folder is known to be missing: they could not be opened. */
export function useCandidates(): Map<string, Candidate> {
  const conversations = useAppStore((state) => state.conversations);
  const workspaces = useAppStore((state) => state.workspaces);
  const availability = useAppStore((state) => state.workspaceAvailability);
  return useMemo(() => {
    const byId = new Map(workspaces.map((workspace) => [workspace.id, workspace]));
    const candidates = new Map<string, Candidate>();
    for (const conversation of conversations.toSorted((a, b) => b.updatedAt - a.updatedAt)) {
      const workspace = envOfConversation(conversation) === '本地' && byId.get(conversation.workspaceId?.trim() ?? '');
      if (isUntitledPhoneTopic(conversation) || (workspace && availability[workspace.id]?.missing)) continue;
      const workspaceLabel = conversationWorkspaceLabel(conversation, workspace ? [workspace] : []);
      candidates.set(conversation.id, { conversation, workspaceLabel });
    }
    return candidates;
  }, [conversations, workspaces, availability]);
}
