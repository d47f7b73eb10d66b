import { useMemo } from 'react';
import type { Conversation } from '#shared/chat/chat';
import { useAppStore } from '../store/index.ts';
import { conversationWorkspaceLabel, isUntitledPhoneTopic } from '../store/sidebar-groups.ts';
import { projectNames } from '../store/workspace-choice.ts';

export interface Candidate {
  conversation: Conversation;
  workspaceLabel: string;
  project?: string;
}

/** The listed tasks by id, newest first. */
export function useCandidates(): Map<string, Candidate> {
  const conversations = useAppStore((state) => state.conversations);
  const workspaces = useAppStore((state) => state.workspaces);
  return useMemo(() => {
    const byId = new Map(workspaces.map((workspace) => [workspace.id, workspace]));
    const projects = projectNames(workspaces);
    const candidates = new Map<string, Candidate>();
    for (const conversation of conversations.toSorted((a, b) => b.updatedAt - a.updatedAt)) {
      if (isUntitledPhoneTopic(conversation)) continue;
      const workspace = byId.get(conversation.workspaceId ?? '');
      const workspaceLabel = conversationWorkspaceLabel(conversation, workspace ? [workspace] : []);
      candidates.set(conversation.id, { conversation, workspaceLabel, project: projects.get(workspace?.id) });
    }
    return candidates;
  }, [conversations, workspaces]);
}
