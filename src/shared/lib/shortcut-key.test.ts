/*
 * Checks when the key code names the key and when the typed sign does.
 */
import { expect, test } from 'vitest';
import { shortcutKey } from './shortcut-key.ts';

// As characters, codes 116 and 107 are a small "t" and "k"; just capitals and digits count, so
// "F5" and "+" keep their names.
test.each([
  ['English', 's', 83, 's'],
  ['English with Caps Lock', 'S', 83, 's'],
  ['Russian', 'ы', 83, 's'],
  ['Hebrew, where the key of W types an apostrophe', "'", 87, 'w'],
  ['French, where the key of 0 types a letter', 'à', 48, '0'],
  ['a function key', 'F5', 116, 'f5'],
  ['the number pad', '+', 107, '+'],
  ['an input method', 'Process', 229, 'process'],
])('names the key of a shortcut: %s', (_layout, key, keyCode, name) => {
  expect(shortcutKey({ key, keyCode })).toBe(name);
});
