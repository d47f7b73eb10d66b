import type { WordEngine } from '../elements/engine.ts';

/** Lets the editor apply the keys that it has queued. */
const SETTLE_MS = 200;

/** The editor ignores typing in a locked or bound content control without a sign. Returns a function that stops. */
export function watchRefusedInput(engine: WordEngine, canvas: HTMLElement, onRefused: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  function check(): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (/locked|bound/i.test(engine.surface?.state().lastRejection ?? '')) onRefused();
    }, SETTLE_MS);
  }
  canvas.addEventListener('beforeinput', check, true);
  return () => {
    clearTimeout(timer);
    canvas.removeEventListener('beforeinput', check, true);
  };
}
