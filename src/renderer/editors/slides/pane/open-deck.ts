import { SerialQueue } from '#shared/lib/async';
import { createSurgicalBaseline } from '#shared/slides/save/baseline';
import { hasUnsavedChanges } from '#shared/slides/save/changes';
import type { EditorTab } from '../../document/index.ts';
import { loadDeck } from '../load/load-deck.ts';
import { SlideEditor, type SlideEditorMountOptions } from '../model/slide-editor.ts';
import { type ProducedSave, type SaveHost, produceSave } from './produce-save.ts';

export type OpenDeck = Awaited<ReturnType<typeof openDeck>>;

/** Pairs an editor with the baseline of its file. Rejects with a message for the user. */
export async function openDeck(
  loaded: ArrayBuffer,
  document: Pick<EditorTab, 'save' | 'markDirty' | 'getState'>,
  onContextComment: SlideEditorMountOptions['onContextComment'],
) {
  const deck = await loadDeck(loaded);
  const editor = new SlideEditor({ ...deck, onContextComment });
  let baseline = createSurgicalBaseline(deck.buffer, deck, editor.getSlideEditorTheme(), deck.viewportRatio);
  let isAssigningIds = false;
  editor.onSlideEditorSlidesChange(() => isAssigningIds || document.markDirty());

  async function save(host: SaveHost): Promise<boolean> {
    let produced: ProducedSave | undefined;
    async function produce() {
      // A save that waited for a reload would replace the newer file without a conflict.
      if (document.getState().loadedBuffer !== loaded) return undefined;
      produced = await produceSave(editor, baseline, host);
      return produced?.bytes;
    }
    const isSaved = await document.save(produce, { backup: true });
    if (!isSaved || !produced) return isSaved;
    isAssigningIds = true;
    editor.assignSlideEditorElementSourceIds(produced.assignedSourceIds);
    isAssigningIds = false;
    editor.acceptSave(produced.slides, { onlyTexts: produced.isPartial === true });
    baseline = produced.nextBaseline();
    if (produced.isPartial && hasUnsavedChanges(baseline, editor.getSlideEditorSlides())) document.markDirty();
    return true;
  }

  // A save must start from the baseline that the previous one left.
  const saves = new SerialQueue();
  return { editor, save: (host: SaveHost) => saves.run(() => save(host)) };
}
