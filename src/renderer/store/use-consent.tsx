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

/** For what ends running tasks: asks first, and only while there are any. */
export function useConsent(question: Question) {
  const [answer, setAnswer] = useState<(isGiven: boolean) => void>();

  async function askConsent(): Promise<boolean> {
    if (!Object.values(useAppStore.getState().runs).some(isRunActive)) return true;
    const isGiven = await new Promise<boolean>((resolve) => setAnswer(() => resolve));
    setAnswer(undefined);
    return isGiven;
  }

  const consentModal = answer && (
    <ConfirmModal {...question} onConfirm={() => answer(true)} onClose={() => answer(false)} />
  );
  return { askConsent, consentModal };
}
