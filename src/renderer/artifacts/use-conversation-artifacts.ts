/*
 * Gathers a conversation's files into one list of artifacts, recomputed only when the messages,
 * the running turn's files or the made files change.
 */
import { useMemo } from 'react';
import { useAppStore } from '../store/index.ts';
import { type DockArtifact, extractPanelData } from './artifacts.ts';
import { useMadeFiles } from './made-files.ts';

/** The files of the loaded messages and of the running turn. */
export function useConversationArtifacts(conversationId: string): DockArtifact[] {
  const messages = useAppStore((state) => state.messages[conversationId]);
  const liveFiles = useAppStore((state) => state.runs[conversationId]?.files);
  const madeFiles = useMadeFiles((state) => state[conversationId]);
  return useMemo(() => {
    const made = Object.values(madeFiles ?? {}).flatMap(({ files }) => files);
    const blocks = [...made, ...(liveFiles ?? [])];
    // The unsaved files pose as a last assistant message. With `createdAt` 0 they get no
    // `lastSeenAt`, so a merged entry keeps the time from its real message.
    return extractPanelData([...(messages ?? []), { role: 'assistant', blocks, createdAt: 0 }]).artifacts;
  }, [messages, liveFiles, madeFiles]);
}
