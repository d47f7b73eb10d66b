import { readTrackingSettings } from '@docx-editor.dev/core/store';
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

/** Says what the document asks for and the editor does silently or not at all. */
export function describeRestriction({ session }: NonNullable<WordEngine['surface']>): string | undefined {
  const settings = readTrackingSettings(session.settingsRoot());
  if (settings.restrictedToReadOnly || settings.restrictedToComments) return '该文档已设为只读保护，无法在此修改';
  if (settings.restrictedToForms) return '该文档已设为窗体保护，只能填写表单域';
  if (settings.trackRevisions || settings.restrictedToTrackedChanges) {
    return '该文档已开启修订，但此处的修改不会留下修订标记';
  }
  return undefined;
}
