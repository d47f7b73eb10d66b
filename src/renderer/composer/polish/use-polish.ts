import { useEffect, useEffectEvent, useState } from 'react';
import { errorCode } from '#shared/lib/errors';
import { zarn } from '../../bridge/zarn.ts';
import {
  type ComposerDraft,
  type DraftContent,
  EMPTY_DRAFT,
  filesOf,
  withText,
} from '../../chat-model/composer-draft.ts';
import { withFileChips, withFileNames } from '../../chat-model/file-names.ts';
import { composerDraftKey } from '../../store/composer-drafts.ts';
import { useAppStore } from '../../store/index.ts';
import { draftOf } from '../submission.ts';

type Polish =
  | { phase: 'idle' }
  | { phase: 'polishing'; content: DraftContent }
  | { phase: 'done'; content: DraftContent; original: DraftContent };

const IDLE: Polish = { phase: 'idle' };

/** The last result. The user may look at another task before they take it back. */
let last: { draftKey: string; polish: Polish } | undefined;

/** The files that the new text still names keep their places in it. */
function withPolishedText(draft: ComposerDraft, text: string): ComposerDraft {
  const { chips } = withText(draft, text);
  const others = chips.filter(({ kind }) => kind !== 'file');
  return { ...draft, ...withFileChips({ text, chips: others }, filesOf(draft)) };
}

/** Rewrites the draft with the model. Editing or sending the draft cancels that, and ends the offer to undo it. */
export function usePolish(conversationId: string | undefined, showError: (text: string) => void) {
  const draftKey = composerDraftKey(conversationId);
  const [polish, setPolish] = useState<Polish>(() => (last?.draftKey === draftKey ? last.polish : IDLE));
  const isOutdated = useAppStore(({ composerDrafts }) => {
    const { text, chips } = composerDrafts[draftKey] ?? EMPTY_DRAFT;
    return polish.phase !== 'idle' && (text !== polish.content.text || chips !== polish.content.chips);
  });
  if (isOutdated) setPolish(IDLE);

  const apply = useEffectEvent((text: string, original: DraftContent) => {
    useAppStore.getState().updateComposerDraft(draftKey, (draft) => withPolishedText(draft, text));
    last = { draftKey, polish: { phase: 'done', content: draftOf(conversationId), original } };
    setPolish(last.polish);
  });
  const fail = useEffectEvent((error: unknown) => {
    setPolish(IDLE);
    showError(errorCode(error) === 'AUX_BAD_OUTPUT' ? '内容过长，无法润色' : '润色失败，请稍后重试');
  });

  useEffect(() => {
    if (polish.phase !== 'polishing') return;
    const target = { conversationId, draftKey };
    let isWanted = true;
    zarn.aux.polish({ ...target, draft: withFileNames(polish.content).text }).then(
      ({ text }) => isWanted && apply(text, polish.content),
      (error: unknown) => isWanted && fail(error),
    );
    return () => {
      isWanted = false;
      // Does nothing if the call has ended.
      zarn.aux.cancelPolish(target).catch(() => undefined);
    };
  }, [polish, conversationId, draftKey]);

  /** Starts, cancels or undoes, depending on the phase. */
  function toggle(): void {
    if (polish.phase === 'done') {
      const { text, chips } = polish.original;
      useAppStore.getState().updateComposerDraft(draftKey, (draft) => ({ ...draft, text, chips }));
    }
    setPolish(polish.phase === 'idle' ? { phase: 'polishing', content: draftOf(conversationId) } : IDLE);
  }

  return { phase: polish.phase, toggle };
}
