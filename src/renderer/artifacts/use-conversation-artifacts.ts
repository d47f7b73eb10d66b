import { useMemo } from 'react';
import { useAppStore } from '../store/index.ts';
import { type DockArtifact, extractPanelData } from './artifacts.ts';

/** The files of the loaded messages and of the running turn. */
export function useConversationArtifacts(conversationId: string): DockArtifact[] {
  const messages = useAppStore((state) => state.messages[conversationId]);
  const liveFiles = useAppStore((state) => state.runs[conversationId]?.files);
  return useMemo(
    () =>
      extractPanelData([...(messages ?? []), { role: 'assistant', blocks: [...(liveFiles ?? [])], createdAt: 0 }])
        .artifacts,
    [messages, liveFiles],
  );
}
