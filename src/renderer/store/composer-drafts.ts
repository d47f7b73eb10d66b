import type { StoreContext } from './context.ts';
import { without } from './records.ts';

export interface ComposerDraftsSlice {
  /** Unsent text, keyed by `composerDraftKey`. */
  composerDrafts: Record<string, string>;
  /** Text that the next open composer takes over, once. */
  composerPrefill?: string;
  setComposerPrefill(text: string | undefined): void;
  setComposerDraft(key: string, text: string): void;
}

/** Pass undefined for the composer of a new task. */
export function composerDraftKey(conversationId: string | undefined): string {
  return conversationId ?? 'new-task';
}

export function createComposerDraftsSlice({ set, saveUnsentTexts }: StoreContext): ComposerDraftsSlice {
  return {
    composerDrafts: {},
    setComposerPrefill: (composerPrefill) => set({ composerPrefill }),
    setComposerDraft(key, text) {
      set((state) => {
        const { composerDrafts } = state;
        if ((composerDrafts[key] ?? '') === text) return state;
        return { composerDrafts: text ? { ...composerDrafts, [key]: text } : without(composerDrafts, key) };
      });
      saveUnsentTexts();
    },
  };
}
