import { expect, test } from 'vitest';
import { showDirectionMarks } from './direction-marks.ts';

test('shows characters that turn text around, and leaves other text as it is', () => {
  expect(showDirectionMarks('报告\u202Efdp.exe \u061C')).toBe('报告[U+202E]fdp.exe [U+061C]');
  expect(showDirectionMarks('ls "שלום" 👩\u200D💻\n')).toBe('ls "שלום" 👩\u200D💻\n');
});
