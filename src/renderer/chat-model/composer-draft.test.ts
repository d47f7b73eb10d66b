/*
 * Checks how `withPrompt` swaps its own earlier addition while keeping the user's text and chips,
 * by rendering drafts as strings with chip names in brackets.
 */
import { expect, test } from 'vitest';
import { type ComposerDraft, EMPTY_DRAFT, type PlacedChip, withPrompt } from './composer-draft.ts';

const skill = (name: string, offset: number): PlacedChip => ({ kind: 'skill', name, offset });
const file: PlacedChip = { kind: 'file', name: '销售.xlsx', path: '/销售.xlsx', offset: 2 };

/** The text with the chips' names at their places. */
function read({ text, chips }: ComposerDraft): string {
  // Each part runs from the previous chip's offset to its own, so chips at one offset follow each
  // other directly.
  const parts = chips.map(({ name, offset }, index) => `${text.slice(chips[index - 1]?.offset ?? 0, offset)}[${name}]`);
  return parts.join('') + text.slice(chips.at(-1)?.offset ?? 0);
}

/**
 * The trailing space makes the text 7 units long. Trimming it moves the skill from 7 to 6, ahead
 * of the line break.
 */
const own: ComposerDraft = { ...EMPTY_DRAFT, text: '整理，做成图 ', chips: [file, skill('会议纪要', 7)] };

test('a prompt stands below the own text, and replaces only an earlier one that the user has left as it was', () => {
  const first = withPrompt(own, '画一张图', ['图表']);
  expect(read(first)).toBe('整理[销售.xlsx]，做成图[会议纪要]\n[图表]画一张图');
  expect(read(withPrompt(first, '译成英文', ['翻译']))).toBe('整理[销售.xlsx]，做成图[会议纪要]\n[翻译]译成英文');
  expect(read(withPrompt(first, ''))).toBe('整理[销售.xlsx]，做成图[会议纪要]');
  // The text no longer ends with the stored prompt, so the prompt and its skill stay as the user's
  // own.
  const changed = { ...first, text: `${first.text}，要红的` };
  expect(read(withPrompt(changed, '译成英文'))).toBe(
    '整理[销售.xlsx]，做成图[会议纪要]\n[图表]画一张图，要红的\n译成英文',
  );
});

test('a skill without a prompt is added once, and leaves with the next one unless the user has written behind it', () => {
  const tried = withPrompt(EMPTY_DRAFT, '', ['图表', '图表']);
  expect(read(tried)).toBe('[图表]');
  expect(read(withPrompt(tried, '', ['翻译']))).toBe('[翻译]');
  // The offered skill sits at 0 but the text now ends at 3, so it is kept.
  expect(read(withPrompt({ ...tried, text: '画销量' }, '', ['翻译']))).toBe('[图表]画销量[翻译]');
  expect(read(withPrompt(own, '', ['会议纪要']))).toBe('整理[销售.xlsx]，做成图[会议纪要]');
});
