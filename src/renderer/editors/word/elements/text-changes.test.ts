/*
 * Applies the result of `textChanges` to a text and to a parallel string with one format sign per
 * character, then compares both. This shows in one go whether words, objects and deleted
 * characters stay in place and which neighbour lends its format to new text.
 */
import { expect, test } from 'vitest';
import { DELETED, OBJECT, textChanges } from './text-changes.ts';

/** Writes the changes as the editor does, and returns the new text with the format of each character. */
function rewrite(before: string, formats: string, text: string) {
  // The changes come last first, so each one leaves the offsets of those still to come valid.
  let [letters, looks] = [before, formats];
  for (const { start, end, text: next, joinsNext } of textChanges(before, text, [...formats])!) {
    letters = letters.slice(0, start) + next + letters.slice(end);
    // The sign is read before the old range is cut out, because with `joinsNext` it comes from the
    // first replaced character.
    looks = looks.slice(0, start) + looks[joinsNext ? start : start - 1]!.repeat(next.length) + looks.slice(end);
  }
  return [letters, looks];
}

test.each([
  ['an exponent between changes', '量是10-5升左右', '----^^---', '总量为10-5升上下', '-----^^---'],
  ['a changed exponent', '约10-5升', '---^^-', '约10-6升', '---^^-'],
  ['text behind an exponent', '约10-5升的水', '---^^---', '约10-5毫升的水', '---^^----'],
  ['text behind the mark of a note', `见文献${OBJECT}。`, '---^-', `参见文献${OBJECT}，下同。`, '----^----'],
  ['text before the first word', '注意保存文件', '**----', '请注意保存文件', '***----'],
  ['objects side by side', `${OBJECT}和${OBJECT}`, '^-^', `${OBJECT}与${OBJECT}`, '^-^'],
])('keeps formats and objects: %s', (_name, before, formats, text, expected) => {
  expect(rewrite(before, formats, text)).toEqual([text, expected]);
});

// One object before and none after means that the pieces between objects cannot be paired.
test('a text that lacks an object is refused', () => {
  expect(textChanges(`见${OBJECT}`, '见', ['-', '^'])).toBeUndefined();
});

test('text that a tracked change has deleted stays, wherever words around it change', () => {
  // The deleted characters stand at 1, 2, 7 and 8. Replacing `付款` therefore needs two cuts, at 9
  // and at 6, and the new text `内结` goes in at 6, in front of the second hidden pair.
  const hidden = DELETED.repeat(2);
  expect(rewrite(`后${hidden}60日付${hidden}款`, '-xx++--xx-', '后45日内结')).toEqual([
    `后${hidden}45日内结${hidden}`,
    '-xx++---xx',
  ]);
});
