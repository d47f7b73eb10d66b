/*
 * Checks photo-turn.ts with tiny hand-made pictures: each is tested for a turn, converted and
 * tested again. A converted picture must need no turn and keep its length.
 */
import { expect, test } from 'vitest';
import { asStored, isStoredTurned } from './photo-turn.ts';
import { photoNotes, turnedPhoto } from './testing/turned-photo.ts';

const JPEG = Buffer.from([0xff, 0xd8, 0xff, 0xd9]);
/**
 * The encoding has to be latin1, which keeps \x89 a single byte; UTF-8 would make it two.
 */
const png = (notes: Buffer) => Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\x1aeXIf', 'latin1'), notes]);

test.each([
  ['from a phone that was held upright', turnedPhoto(JPEG, 6), true],
  ['from a camera of another maker', turnedPhoto(JPEG, 3, false), true],
  ['with a note that nothing is to be turned', turnedPhoto(JPEG, 1), false],
  ['without a note', JPEG, false],
  ['with a damaged note', turnedPhoto(JPEG, 6).subarray(0, 20), false],
  ['in the PNG format', png(photoNotes(6, true)), true],
])('a picture %s', (_, picture, isTurned) => {
  expect(isStoredTurned(picture)).toBe(isTurned);
  const stored = asStored(picture);
  expect(isStoredTurned(stored)).toBe(false);
  expect(stored.length).toBe(picture.length);
  // Fails if asStored writes into its input instead of a copy.
  expect(isStoredTurned(picture)).toBe(isTurned);
});
