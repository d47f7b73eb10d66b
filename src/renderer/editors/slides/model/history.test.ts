import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EditorElement } from '#shared/slides/model';
import { SlideHistory } from './history.ts';
import { SlideEditor, type SlideEditorMountOptions } from './slide-editor.ts';

let remark: string;
let history: SlideHistory;

beforeEach(() => {
  vi.useFakeTimers();
  remark = 'start';
  history = new SlideHistory(() => ({ index: 0, slides: [{ id: 's', elements: [], remark }] }), vi.fn());
});
afterEach(() => vi.useRealTimers());

function edit(text: string, pauseMs = 301, field?: string): void {
  remark = text;
  history.request(field);
  vi.advanceTimersByTime(pauseMs);
}

function step(direction: -1 | 1, pauseMs = 101): string | undefined {
  const snapshot = history.step(direction);
  vi.advanceTimersByTime(pauseMs);
  return snapshot?.slides[0]!.remark;
}

test('only the last 20 states are kept', () => {
  for (let count = 1; count <= 25; count += 1) edit(`${count}`);
  expect(Array.from({ length: 20 }, () => step(-1)).slice(-2)).toEqual(['6', undefined]);
});

test('a burst of edits is one step, which can be undone at once but not twice in a row', () => {
  edit('first');
  for (const text of ['a', 'ab', 'abc']) edit(text, 100);
  expect([step(-1, 50), step(-1), step(1)]).toEqual(['first', undefined, 'abc']);
});

test('all that is typed in one field is one step', () => {
  edit('moved');
  for (const text of ['a', 'ab', 'abc']) edit(text, 301, 'title');
  edit('abcd', 301, 'notes');
  expect([step(-1), step(-1), step(-1), step(1)]).toEqual(['abc', 'moved', 'start', 'moved']);
});

test('the letters of a composition are no step of their own', () => {
  edit('first');
  history.composingIn = { isConnected: true };
  edit('nihao', 1000);
  history.composingIn = undefined;
  edit('你好');
  expect([step(-1), step(1), step(1)]).toEqual(['first', '你好', undefined]);
});

test('an edit drops what was undone', () => {
  for (const text of ['a', 'b']) edit(text);
  step(-1);
  step(-1);
  edit('c');
  expect([step(1), step(-1)]).toEqual([undefined, 'start']);
});

test("undoing the agent's rewrite keeps what the user was typing at that time", () => {
  const data = [[{ text: '甲' }, { text: '乙' }]];
  const table: EditorElement = { id: 't', type: 'table', left: 0, top: 0, width: 100, data };
  const drawings = { origins: new Map() } as unknown as SlideEditorMountOptions['drawings'];
  const editor = new SlideEditor({ slides: [{ id: 's', elements: [table] }], viewportRatio: 1, drawings });
  const type = (text: string) => editor.setText(0, editor.slide.elements[0]!, text, { row: 1, col: 1 });
  type('甲方');
  editor.updateSlideEditorElementTextAt(0, 't', '新', { row: 1, col: 2 });
  editor.undo();
  expect(editor.getSlideEditorElementText(0, 't')).toBe('甲方\t乙');
});
