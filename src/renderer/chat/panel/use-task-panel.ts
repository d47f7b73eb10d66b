import { useCallback, useState } from 'react';
import { useAppStore, useTeamStore } from '../../store/index.ts';

export function useTaskPanel(conversationId: string) {
  const ensureFullConversationMessages = useAppStore((state) => state.ensureFullConversationMessages);
  const hasMembers = useTeamStore((state) => Boolean(state.bySession[conversationId]?.members.length));
  const [choice, setChoice] = useState<boolean>();
  const isOpen = choice ?? hasMembers;
  /** Counts the requests to show the files since the panel was opened. */
  const [artifactsRequest, setArtifactsRequest] = useState(0);

  const open = useCallback(() => {
    // The panel lists the files of all turns.
    void ensureFullConversationMessages(conversationId);
    setChoice(true);
  }, [conversationId, ensureFullConversationMessages]);

  const openArtifacts = useCallback(() => {
    open();
    setArtifactsRequest((count) => count + 1);
  }, [open]);

  function toggle(): void {
    setArtifactsRequest(0);
    if (isOpen) setChoice(false);
    else open();
  }

  return { isOpen, artifactsRequest, toggle, openArtifacts };
}
