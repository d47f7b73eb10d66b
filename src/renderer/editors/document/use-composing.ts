import { useRef } from 'react';
import type { EditorTab } from './use-editor-document.ts';

/** The composed text arrives as a change a moment after the composition. */
const ARRIVAL_MS = 500;

/** Handlers that count what an input method is composing as unsaved. A reload would lose it. */
export function useComposing({ document: { setTyping } }: Pick<EditorTab, 'document'>) {
  const ending = useRef<ReturnType<typeof setTimeout>>(undefined);
  return {
    onCompositionStart(): void {
      clearTimeout(ending.current);
      setTyping(true);
    },
    onCompositionEnd(): void {
      ending.current = setTimeout(() => setTyping(false), ARRIVAL_MS);
    },
  };
}
