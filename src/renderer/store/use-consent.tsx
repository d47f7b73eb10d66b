import { useState } from 'react';
import { isRunActive } from '../chat-model/run.ts';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { useAppStore } from './index.ts';
import { isComposerInCloud } from './uploads.ts';

interface Question {
  title: string;
  desc: string;
  confirmText: string;
  cancelText: string;
}

/**
 * Asks for confirmation before an action that ends running tasks, or only those on this computer. Skips the dialog if
 * none is running.
 */
export function useConsent({ isLocal = false, ...question }: Question & { isLocal?: boolean }) {
  const [answer, setAnswer] = useState<(isConfirmed: boolean) => void>();

  async function askConsent({ isOtherWorkRunning = false } = {}): Promise<boolean> {
    const state = useAppStore.getState();
    const isEnded = (id: string) => isRunActive(state.runs[id]) && !(isLocal && isComposerInCloud(state, id));
    if (!isOtherWorkRunning && !Object.keys(state.runs).some(isEnded)) return true;
    const isConfirmed = await new Promise<boolean>((resolve) => setAnswer(() => resolve));
    setAnswer(undefined);
    return isConfirmed;
  }

  const consentModal = answer && (
    <ConfirmModal {...question} onConfirm={() => answer(true)} onClose={() => answer(false)} />
  );
  return { askConsent, consentModal };
}
