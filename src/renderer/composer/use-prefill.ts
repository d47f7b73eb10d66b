import { useEffect } from 'react';
import { composerDraftKey } from '../store/composer-drafts.ts';
import { useAppStore, useExpertStore } from '../store/index.ts';
import { offerPrompt } from './editing-surface.tsx';

/** Takes over the text, the skills or the expert's prompt that another page has left for the composer. */
export function usePrefill(conversationId: string | undefined): void {
  const text = useAppStore((state) => state.composerPrefill);
  const skills = useAppStore((state) => state.pendingSkillInvoke);
  const isAddressed = useAppStore(({ activeConversationId: activeId }) =>
    // A text that is meant for a new task must not land in the conversation that is being left.
    activeId ? !conversationId || activeId === conversationId : !conversationId,
  );

  useEffect(() => {
    if (!isAddressed || (text === undefined && !skills)) return;
    const store = useAppStore.getState();
    const key = composerDraftKey(conversationId);
    store.setComposerPrefill(undefined);
    store.setPendingSkillInvoke(undefined);
    offerPrompt(key, skills?.query ?? text ?? '', skills?.names);
  }, [conversationId, isAddressed, text, skills]);

  const prompt = useExpertStore((state) => (conversationId ? null : state.pendingPrompt));
  useEffect(() => {
    if (prompt === null) return;
    useExpertStore.getState().setPendingPrompt(null);
    offerPrompt(composerDraftKey(undefined), prompt);
  }, [prompt]);
}
