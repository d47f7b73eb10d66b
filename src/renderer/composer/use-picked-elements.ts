import { useEffect } from 'react';
import { DOCK_ELEMENT_ADD_EVENT, type DockElementContextPayload } from '#shared/chat/elements';
import { composerDraftKey } from '../store/composer-drafts.ts';
import { useAppStore } from '../store/index.ts';

/** Attaches the elements that the user picks in a dock pane. */
export function usePickedElements(conversationId: string | undefined): void {
  useEffect(() => {
    function attach(event: Event): void {
      const { detail } = event as CustomEvent<DockElementContextPayload>;
      useAppStore.getState().addComposerElement(composerDraftKey(conversationId), detail);
    }
    window.addEventListener(DOCK_ELEMENT_ADD_EVENT, attach);
    return () => window.removeEventListener(DOCK_ELEMENT_ADD_EVENT, attach);
  }, [conversationId]);
}
