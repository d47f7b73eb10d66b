import { useEffect } from 'react';
import { DOCK_ELEMENT_ADD_EVENT, type ElementPayload, WEB_ELEMENT_ADD_EVENT } from '#shared/chat/elements';
import { composerDraftKey } from '../store/composer-drafts.ts';
import { useAppStore } from '../store/index.ts';

/** Attaches the elements that the user picks in a dock pane or on a web page. */
export function usePickedElements(conversationId: string | undefined): void {
  useEffect(() => {
    function attach(event: Event): void {
      const { detail } = event as CustomEvent<ElementPayload>;
      useAppStore.getState().addComposerElement(composerDraftKey(conversationId), detail);
    }
    const types = [DOCK_ELEMENT_ADD_EVENT, WEB_ELEMENT_ADD_EVENT];
    types.forEach((type) => window.addEventListener(type, attach));
    return () => types.forEach((type) => window.removeEventListener(type, attach));
  }, [conversationId]);
}
