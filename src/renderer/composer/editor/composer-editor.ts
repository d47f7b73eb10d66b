import { deleteCharBackwardStrict, history, historyKeymap, standardKeymap, undoDepth } from '@codemirror/commands';
import { EditorState, type Extension, Transaction } from '@codemirror/state';
import { EditorView, keymap, type ViewUpdate } from '@codemirror/view';
import {
  type Chip,
  chipKey,
  type ComposerDraft,
  type DraftContent,
  EMPTY_DRAFT,
  fileKey,
  filesOf,
  type UploadStates,
  localFilesOf,
} from '../../chat-model/composer-draft.ts';
import { withLabels } from '../../chat-model/file-names.ts';
import type { AppStore } from '../../store/app-store.ts';
import { labelOf } from './chip-widget.ts';
import { chipsIn, chipSupport, replaceWith, selectedText, serializeEditor, showUploadStates } from './chips.ts';
import { copiedContent, keepFile, rememberCopied } from './copied-content.ts';
import { FileChipTrash } from './file-chip-trash.ts';
import { HeldPlaces, type Place } from './held-places.ts';

interface ComposerEditorOptions {
  parent: HTMLElement;
  store: AppStore;
  draftKey: string;
  extensions: Extension;
  discardFile(path: string): void;
}

/**
 * An editor that is kept in step with one draft of the store, in both directions. It renders only the visible lines,
 * because a native field takes seconds per keystroke after a megabyte is pasted.
 */
export class ComposerEditor {
  readonly view: EditorView;
  readonly #options: ComposerEditorOptions;
  readonly #trash: FileChipTrash;
  readonly #unsubscribe: () => void;
  #shown: DraftContent = EMPTY_DRAFT;
  #shownUploads: UploadStates = EMPTY_DRAFT.uploadStates;
  #isShowingDraft = false;
  readonly #places = new HeldPlaces();
  #filling: Place | undefined;

  constructor(options: ComposerEditorOptions) {
    this.#options = options;
    this.#trash = new FileChipTrash(options.discardFile);
    this.view = new EditorView({
      parent: options.parent,
      extensions: [
        EditorView.updateListener.of(({ changes }) => this.#places.follow(changes, this.#filling)),
        EditorView.updateListener.of((update) => update.docChanged && !this.#isShowingDraft && this.#saveEdit(update)),
        options.extensions,
        EditorView.domEventHandlers({ copy: beforeCopy, cut: beforeCopy }),
        chipSupport,
        // The library says it to users of screen readers.
        EditorState.phrases.of({ 'Selection deleted': '已删除所选内容' }),
        history(),
        // The standard Backspace removes several leading spaces at once, as in program code.
        keymap.of([{ key: 'Backspace', run: deleteCharBackwardStrict, shift: deleteCharBackwardStrict }]),
        keymap.of([...historyKeymap, ...standardKeymap]),
        EditorView.lineWrapping,
        // Arabic and Hebrew run from right to left.
        EditorView.contentAttributes.of({ dir: 'auto' }),
      ],
    });
    this.#showDraft({ isUndoable: false });
    // The draft of the last start is read while the editor is already open. An undo would empty it.
    const isUntouched = () => this.view.state.doc.length === 0 && undoDepth(this.view.state) === 0;
    this.#unsubscribe = options.store.subscribe(() => this.#showDraft({ isUndoable: !isUntouched() }));
  }

  destroy(): void {
    this.#unsubscribe();
    this.view.destroy();
    this.#trash.empty();
  }

  /** Resolves once no IME composition runs. A change by the program would end it and leave its letters in the text. */
  untilComposed(): Promise<void> {
    const { contentDOM, compositionStarted } = this.view;
    return new Promise((resolve) => {
      if (!compositionStarted) return resolve();
      // An editor that is removed loses the focus without ending its composition.
      for (const type of ['compositionend', 'blur']) contentDOM.addEventListener(type, () => resolve(), { once: true });
    });
  }

  /** Holds the caret's place for what takes time to read. Only a paste replaces the selection. */
  holdPlace({ replacesSelection = false } = {}): Place {
    const { from, to, empty } = this.view.state.selection.main;
    // What the user types next comes after it.
    if (!empty) this.view.dispatch({ selection: { anchor: to } });
    return this.holdRange({ from: replacesSelection ? from : to, to });
  }

  holdRange({ from, to }: Place): Place {
    return this.#places.hold(from, to);
  }

  /** Holds the end of the text, so that `split` can tell what the user has typed since. */
  holdEnd({ movesCaret }: { movesCaret: boolean }): Place {
    const { length } = this.view.state.doc;
    if (movesCaret) this.view.dispatch({ selection: { anchor: length } });
    return this.#places.hold(length);
  }

  /** Returns the content in parts, each of which ends at one of the places. What follows them is the last part. */
  split(ends: Place[]): DraftContent[] {
    const { state } = this.view;
    const positions = [...ends.map(({ to }) => to), state.doc.length];
    return positions.map((end, index) => serializeEditor(state, positions[index - 1] ?? 0, end));
  }

  /** A chip that the editor already holds is not inserted again. */
  insertChips(chips: Chip[], place?: Place): void {
    const present = new Set(this.#shown.chips.map(chipKey));
    const fresh = chips.filter((chip) => !present.has(chipKey(chip)));
    if (fresh.length === 0) return;
    this.#fill(this.#own(place), { text: '', chips: fresh.map((chip) => ({ ...chip, offset: 0 })) });
  }

  /** What was copied from a message gets its chips back, except those that this one has already. */
  insertText(text: string, place?: Place): void {
    if (!text) return;
    const range = this.#own(place);
    const copied = copiedContent(text);
    if (!copied) return this.#fill(range, { text, chips: [] }, 'input.paste');
    const { from, to } = range;
    const others = chipsIn(this.view.state).filter(({ position }) => position < from || position >= to);
    const present = new Set(others.map(({ chip }) => chipKey(chip)));
    const isKept = (chip: Chip) => !present.has(chipKey(chip)) && (chip.kind !== 'category' || from === 0);
    this.#fill(
      range,
      withLabels(copied, (chip) => (isKept(chip) ? undefined : labelOf(chip))),
    );
  }

  /** The user may have left the page and come back to a new editor since the place was held. */
  #own(place: Place | undefined): Place {
    return place && this.#places.has(place) ? place : this.holdPlace();
  }

  /** The caret stays with the words that the user has typed meanwhile. */
  #fill(place: Place, content: DraftContent, userEvent?: string): void {
    const { state } = this.view;
    const replacement = replaceWith(place, content);
    const changes = state.changes(replacement.changes);
    this.#filling = place;
    this.view.dispatch({ ...replacement, changes, selection: state.selection.map(changes, 1), userEvent });
    this.#filling = undefined;
  }

  get #draft(): ComposerDraft {
    return this.#options.store.getState().composerDrafts[this.#options.draftKey] ?? EMPTY_DRAFT;
  }

  #updateDraft(change: (draft: ComposerDraft) => ComposerDraft): void {
    this.#options.store.getState().updateComposerDraft(this.#options.draftKey, change);
  }

  #showDraft({ isUndoable }: { isUndoable: boolean }): void {
    const draft = this.#draft;
    const { text, chips } = this.#shown;
    const isShown = draft.text === text && (draft.chips === chips || draft.chips.length + chips.length === 0);
    this.#shown = draft;
    if (!isShown) {
      this.#isShowingDraft = true;
      this.view.dispatch(replaceWith({ from: 0, to: this.view.state.doc.length }, draft), {
        annotations: Transaction.addToHistory.of(isUndoable),
      });
      this.#isShowingDraft = false;
      for (const { path } of filesOf(draft)) this.#trash.take(path);
      // The files of a draft that was saved before a restart are not uploading yet.
      if (localFilesOf(draft).some(({ path }) => !draft.uploadStates[fileKey(path)]))
        return this.#updateDraft((same) => same);
    }
    if (draft.uploadStates === this.#shownUploads) return;
    this.#shownUploads = draft.uploadStates;
    this.view.dispatch({ effects: showUploadStates.of(draft.uploadStates) });
  }

  #saveEdit({ state, transactions }: ViewUpdate): void {
    const content = serializeEditor(state);
    const before = this.#draft;
    let { uploadStates } = before;
    const lost = new Set<string>();
    // Typing leaves the chips alone.
    if (content.chips.length !== before.chips.length || transactions.some(({ effects }) => effects.length > 0)) {
      const isUndo = transactions.some((one) => one.isUserEvent('undo') || one.isUserEvent('redo'));
      for (const file of filesMissingFrom(content, before)) this.#trash.add(file, uploadStates[fileKey(file.path)]);
      for (const { path } of filesMissingFrom(before, content)) {
        const removed = this.#trash.take(path);
        if (isUndo && !removed) {
          if (this.#trash.hasDiscarded(path)) lost.add(path);
          // It comes back from a message that was sent, which still needs it.
          else keepFile(path);
        }
        if (isUndo && removed?.upload) uploadStates = { ...uploadStates, [fileKey(path)]: removed.upload };
      }
    }
    const chips = content.chips.filter((chip) => chip.kind !== 'file' || !lost.has(chip.path));
    this.#shown = { text: content.text, chips };
    this.#updateDraft((draft) => ({ ...draft, text: content.text, chips, uploadStates }));
    if (lost.size > 0) this.#removeLostChips(lost);
  }

  /** An undo must not bring back a screenshot that has been deleted. */
  #removeLostChips(paths: Set<string>): void {
    const changes = chipsIn(this.view.state)
      .filter(({ chip }) => chip.kind === 'file' && paths.has(chip.path))
      .map(({ position }) => ({ from: position, to: position + 1 }));
    this.view.dispatch({ changes, annotations: Transaction.addToHistory.of(false) });
  }
}

/** Returns true to keep the editor from copying. Without a selection, it would take the whole line. */
function beforeCopy(_event: Event, { state }: EditorView): boolean {
  const { empty, from, to } = state.selection.main;
  if (!empty) rememberCopied(selectedText(state), serializeEditor(state, from, to));
  return empty;
}

function filesMissingFrom(content: DraftContent, other: DraftContent) {
  const present = new Set(filesOf(content).map(({ path }) => fileKey(path)));
  return filesOf(other).filter(({ path }) => !present.has(fileKey(path)));
}
