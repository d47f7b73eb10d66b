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
  /** Saves write all changes since then, so that whatever is undone after a save gets the file's own content back. */
  let opened = createSurgicalBaseline(deck.buffer, deck, editor.getSlideEditorTheme(), deck.viewportRatio);
  /** The last save, unless later edits start from it. */
  let last: ProducedSave | undefined;
  let isRewriting = false;
  editor.onSlideEditorSlidesChange(() => isRewriting || document.markDirty());

  /** What the office application has written can't be built anew from the opened file. */
  function startFrom(save: ProducedSave): void {
    isRewriting = true;
    if (last) {
      editor.assignSlideEditorElementSourceIds(last.assignedSourceIds);
      editor.acceptSave(last.slides);
    }
    editor.assignSlideEditorElementSourceIds(save.assignedSourceIds);
    isRewriting = false;
    editor.acceptSave(save.slides);
    opened = save.nextBaseline;
  }

  async function save(host: SaveHost): Promise<boolean> {
    let produced: ProducedSave | undefined;
    async function produce() {
      // A save that waited for a reload would replace the newer file without a conflict.
      if (document.getState().loadedBuffer !== loaded) return undefined;
      produced = await produceSave(editor, { opened, saved: last?.nextBaseline ?? opened }, host);
      return produced?.bytes;
    }
    const isSaved = await document.save(produce, { backup: true });
    if (!isSaved || !produced) return isSaved;
    if (produced.isFromOffice) startFrom(produced);
    last = produced.isFromOffice ? undefined : produced;
    if (produced.isPartial && hasUnsavedChanges(produced.nextBaseline, editor.state.slides)) document.markDirty();
    return true;
  }

  // A save must start from what the previous one left.
  const saves = new SerialQueue();
  return { editor, save: (host: SaveHost) => saves.run(() => save(host)) };
}
