import { invertedEffects, isolateHistory } from '@codemirror/commands';
import {
  EditorState,
  type Extension,
  StateEffect,
  StateField,
  type Transaction,
  type TransactionSpec,
} from '@codemirror/state';
import { Decoration, type DecorationSet, EditorView } from '@codemirror/view';
import { type Chip, type DraftContent, fileKey, type UploadStates } from '../../chat-model/composer-draft.ts';
import { withLabels } from '../../chat-model/file-names.ts';
import { CHIP_CHARACTER } from './chip-character.ts';
import { ChipWidget, labelOf } from './chip-widget.ts';

interface ChipAt {
  position: number;
  chip: Chip;
}

const addChip = StateEffect.define<ChipAt>({
  map: ({ position, chip }, changes) => ({ position: changes.mapPos(position, 1), chip }),
});

export const showUploadStates = StateEffect.define<UploadStates>();

const chipsField = StateField.define<{ marks: DecorationSet; uploads: UploadStates }>({
  create: () => ({ marks: Decoration.none, uploads: {} }),
  update(value, transaction) {
    let { marks, uploads } = value;
    const deleted = new Set(deletedChips(transaction).map(({ position }) => position));
    if (deleted.size > 0) marks = marks.update({ filter: (from) => !deleted.has(from) });
    marks = marks.map(transaction.changes);
    if (transaction.effects.length === 0) return { marks, uploads };

    const chips = new Map(listChips(marks).map(({ position, chip }) => [position, chip]));
    for (const effect of transaction.effects) {
      if (effect.is(showUploadStates)) uploads = effect.value;
      else if (effect.is(addChip)) chips.set(effect.value.position, effect.value.chip);
    }
    const ranges = [...chips]
      .filter(([position]) => transaction.newDoc.sliceString(position, position + 1) === CHIP_CHARACTER)
      .map(([position, chip]) => {
        const widget = new ChipWidget(chip, chip.kind === 'file' ? uploads[fileKey(chip.path)] : undefined);
        return Decoration.replace({ widget }).range(position, position + 1);
      });
    return { marks: Decoration.set(ranges, true), uploads };
  },
  provide: (field) => EditorView.decorations.from(field, ({ marks }) => marks),
});

export const chipSupport: Extension = [
  chipsField,
  invertedEffects.of((transaction) => deletedChips(transaction).map((deleted) => addChip.of(deleted))),
  EditorView.atomicRanges.of(({ state }) => state.field(chipsField).marks),
  EditorView.clipboardOutputFilter.of((_text, state) => selectedText(state)),
  // A chip would be dropped as its name, or not at all, so only a selection of plain text can be dragged.
  EditorView.domEventHandlers({
    dragstart: (_event, { state }) => {
      const { empty, from, to } = state.selection.main;
      return empty || chipsIn(state, from, to).length > 0;
    },
  }),
  // The category chip stays first, so the caret cannot move in front of it.
  EditorState.transactionFilter.of((transaction) => {
    const start = textStart(transaction.startState);
    const isBeforeCategory = !transaction.docChanged && transaction.selection && transaction.selection.main.to < start;
    return isBeforeCategory ? [transaction, { selection: { anchor: start } }] : transaction;
  }),
];

function listChips(marks: DecorationSet, from = 0, to = Infinity): ChipAt[] {
  const chips: ChipAt[] = [];
  for (const cursor = marks.iter(from); cursor.value && cursor.from < to; cursor.next()) {
    if (cursor.from >= from) chips.push({ position: cursor.from, chip: (cursor.value.spec.widget as ChipWidget).chip });
  }
  return chips;
}

export function chipsIn(state: EditorState, from?: number, to?: number): ChipAt[] {
  return listChips(state.field(chipsField).marks, from, to);
}

/** The text begins after the category chip. */
export function textStart(state: EditorState): number {
  return chipsIn(state, 0, 1)[0]?.chip.kind === 'category' ? 1 : 0;
}

function deletedChips({ changes, startState }: Transaction): ChipAt[] {
  const deleted: ChipAt[] = [];
  changes.iterChangedRanges((from, to) => deleted.push(...chipsIn(startState, from, to)));
  return deleted;
}

/** Returns the range's text without the chips' characters, and where the chips stand in it. */
export function serializeEditor(state: EditorState, from = 0, to = state.doc.length): DraftContent {
  const whole = state.sliceDoc(from, to);
  let text = '';
  let cursor = 0;
  const chips = chipsIn(state, from, to).map(({ chip, position }) => {
    text += whole.slice(cursor, position - from);
    cursor = position - from + 1;
    return { ...chip, offset: text.length };
  });
  return { text: text + whole.slice(cursor), chips };
}

/** The selection as it is shown, with the labels of its chips. */
export function selectedText(state: EditorState): string {
  const { from, to } = state.selection.main;
  return withLabels(serializeEditor(state, from, to), labelOf).text;
}

/** Replaces the range with the content as one undo step, and puts the caret after it. */
export function replaceWith(range: { from: number; to: number }, { text, chips }: DraftContent): TransactionSpec {
  // The editor stores every line break as one character.
  const part = (from: number, to?: number) => text.slice(from, to).replace(/\r\n?/g, '\n');
  let insert = '';
  const effects = chips.map((chip, index) => {
    insert += part(chips[index - 1]?.offset ?? 0, chip.offset) + CHIP_CHARACTER;
    return addChip.of({ position: range.from + insert.length - 1, chip });
  });
  insert += part(chips.at(-1)?.offset ?? 0);
  return {
    changes: { from: range.from, to: range.to, insert },
    effects,
    selection: { anchor: range.from + insert.length },
    annotations: isolateHistory.of('full'),
    scrollIntoView: true,
  };
}
