import { useMemo } from 'react';
import type { Conversation } from '#shared/chat/chat';
import { useAppStore } from '../store/index.ts';
import { conversationWorkspaceLabel, isUntitledPhoneTopic } from '../store/sidebar-groups.ts';
import { isUserSelectableWorkspace } from '../store/workspace-choice.ts';

export interface Candidate {
  conversation: Conversation;
  workspaceLabel: string;
  /** Whether the user has chosen the workspace. The others have names such as "默认工作空间", which tell nothing. */
  hasProject?: boolean;
}

/** The listed tasks by id, newest first. */
export function useCandidates(): Map<string, Candidate> {
  const conversations = useAppStore((state) => state.conversations);
  const workspaces = useAppStore((state) => state.workspaces);
  return useMemo(() => {
    const byId = new Map(workspaces.map((workspace) => [workspace.id, workspace]));
    const candidates = new Map<string, Candidate>();
    for (const conversation of conversations.toSorted((a, b) => b.updatedAt - a.updatedAt)) {
      if (isUntitledPhoneTopic(conversation)) continue;
      const workspace = byId.get(conversation.workspaceId ?? '');
      const workspaceLabel = conversationWorkspaceLabel(conversation, workspace ? [workspace] : []);
      const hasProject = workspace && isUserSelectableWorkspace(workspace);
      candidates.set(conversation.id, { conversation, workspaceLabel, hasProject });
    }
    return candidates;
  }, [conversations, workspaces]);
}
