import { useEffect, useEffectEvent, useState } from 'react';
import { errorCode } from '#shared/lib/errors';
import { zarn } from '../../bridge/zarn.ts';
import { composerDraftKey } from '../../store/composer-drafts.ts';
import { useAppStore } from '../../store/index.ts';

type Polish =
  | { phase: 'idle' }
  | { phase: 'polishing'; text: string }
  | { phase: 'done'; text: string; original: string };

const IDLE: Polish = { phase: 'idle' };

/** Rewrites the draft with the model. Editing or sending the draft cancels that, and ends the offer to undo it. */
export function usePolish(conversationId: string | undefined, showError: (text: string) => void) {
  const draftKey = composerDraftKey(conversationId);
  const [polish, setPolish] = useState<Polish>(IDLE);
  const isOutdated = useAppStore(
    ({ composerDrafts }) => polish.phase !== 'idle' && composerDrafts[draftKey]?.text !== polish.text,
  );
  if (isOutdated) setPolish(IDLE);

  const apply = useEffectEvent((text: string, original: string) => {
    useAppStore.getState().setComposerDraft(draftKey, text);
    setPolish({ phase: 'done', text, original });
  });
  const fail = useEffectEvent((error: unknown) => {
    setPolish(IDLE);
    showError(errorCode(error) === 'AUX_BAD_OUTPUT' ? '内容过长，无法润色' : '润色失败，请稍后重试');
  });

  useEffect(() => {
    if (polish.phase !== 'polishing') return;
    const target = { conversationId, draftKey };
    let isWanted = true;
    zarn.aux.polish({ ...target, draft: polish.text }).then(
      ({ text }) => isWanted && apply(text, polish.text),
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
    const { composerDrafts, setComposerDraft } = useAppStore.getState();
    if (polish.phase === 'done') setComposerDraft(draftKey, polish.original);
    setPolish(polish.phase === 'idle' ? { phase: 'polishing', text: composerDrafts[draftKey]?.text ?? '' } : IDLE);
  }

  return { phase: polish.phase, toggle };
}
