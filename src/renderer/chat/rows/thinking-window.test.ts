import { expect, test } from 'vitest';
import { nextThinkingWindow } from './thinking-window.ts';

const next = (text: string, shownLength = 0) => nextThinkingWindow(text, shownLength, 10, (part) => part.length);

test('advances through the reasoning one full line at a time', () => {
  expect(next('12345678')).toBeUndefined();
  expect(next('123456789')).toEqual({ line: '123456789', shownLength: 9 });
  expect(next('1234567890123')).toEqual({ line: '1234567890', shownLength: 10 });
  expect(next(`${'一'.repeat(10)}， ${'二'.repeat(12)}`, 10)).toEqual({ line: '二'.repeat(10), shownLength: 22 });
  expect(next('另一个想法，从头开始说起', 50)).toMatchObject({ shownLength: 10 });
});
