import { type ReactNode, useState } from 'react';
import { useT } from '../preferences/translate.ts';
import { ConfirmModal } from './confirm-modal.tsx';

/**
 * For a dialog in which the user writes. What may close it by mistake calls `close`, which asks before it discards their
 * input.
 * The dialog renders the question.
 */
export function useDiscardQuestion(hasInput: () => boolean, onClose: () => void): [close: () => void, ReactNode] {
  const t = useT();
  const [isAsking, setAsking] = useState(false);
  const question = isAsking && (
    <ConfirmModal
      danger
      title={t('discard.title')}
      desc={t('discard.desc')}
      confirmText={t('discard.confirm')}
      cancelText={t('discard.cancel')}
      onConfirm={onClose}
      onClose={() => setAsking(false)}
    />
  );

  function close(): void {
    // A dialog that takes Escape itself gets it for the question too.
    if (isAsking) setAsking(false);
    else if (hasInput()) setAsking(true);
    else onClose();
  }
  return [close, question];
}
