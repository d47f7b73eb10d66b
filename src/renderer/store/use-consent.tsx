import { useState } from 'react';
import { isRunActive } from '../chat-model/run.ts';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { useAppStore } from './index.ts';

interface Question {
  title: string;
  desc: string;
  confirmText: string;
  cancelText: string;
}

/** Asks for confirmation before an action that ends running tasks. Skips the dialog if none is running. */
export function useConsent(question: Question) {
  const [answer, setAnswer] = useState<(isConfirmed: boolean) => void>();

  async function askConsent({ isOtherWorkRunning = false } = {}): Promise<boolean> {
    if (!isOtherWorkRunning && !Object.values(useAppStore.getState().runs).some(isRunActive)) return true;
    const isConfirmed = await new Promise<boolean>((resolve) => setAnswer(() => resolve));
    setAnswer(undefined);
    return isConfirmed;
  }

  const consentModal = answer && (
    <ConfirmModal {...question} onConfirm={() => answer(true)} onClose={() => answer(false)} />
  );
  return { askConsent, consentModal };
}
