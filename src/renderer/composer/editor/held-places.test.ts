import { ChangeSet, Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { HeldPlaces, type Place } from './held-places.ts';

/** A text whose changes are followed. */
class Written {
  readonly places = new HeldPlaces();
  text: Text;

  constructor(text: string) {
    this.text = Text.of([text]);
  }

  change(from: number, to: number, insert: string, filled?: Place): void {
    const changes = ChangeSet.of({ from, to, insert }, this.text.length);
    this.text = changes.apply(this.text);
    this.places.follow(changes, filled);
  }

  fill(place: Place, insert: string): void {
    this.change(place.from, place.to, insert, place);
  }
}

test('what is read late stands where it was pasted, in whatever order it arrives', () => {
  const written = new Written('旧：');
  const old = written.places.hold(2);
  const sameSpot = written.places.hold(2);
  written.change(2, 2, '新：');
  const newer = written.places.hold(4);
  written.change(4, 4, '照旧');
  written.change(0, 0, '请看');
  written.fill(newer, '[C]');
  written.fill(sameSpot, '[B]');
  written.fill(old, '[A]');
  expect(written.text.toString()).toBe('请看旧：[A][B]新：[C]照旧');
});

test.each([
  ['typing behind it', 5, 5, '新字', '看[图]新字。'],
  ['typing over it', 1, 5, '新字', '看[图]新字。'],
  ['changing its end', 4, 5, '新字', '看[图]这段旧新字。'],
])('a paste replaces the selected text, but not after %s', (_, from, to, insert, expected) => {
  const written = new Written('看这段旧文。');
  const place = written.places.hold(1, 5);
  written.change(from, to, insert);
  written.fill(place, '[图]');
  expect(written.text.toString()).toBe(expected);
});
