import type { ReactNode } from 'react';
import { OpensByItself } from './modal-shell.tsx';
import { useTypingPause } from './use-typing-pause.ts';

/**
 * For a dialog that opens by itself, so always rendered, with nothing inside until the dialog is wanted. It waits until the
 * user pauses, who may be writing. If they go on without looking up, their keys press none of its buttons.
 */
export function UnaskedDialog({ children }: { children: ReactNode }) {
  const hasPaused = useTypingPause(Boolean(children));
  return hasPaused && <OpensByItself value>{children}</OpensByItself>;
}
