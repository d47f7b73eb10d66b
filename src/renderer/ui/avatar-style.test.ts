import { expect, test } from 'vitest';
import { avatarStyleFor } from './avatar-style.ts';

test.each([
  ['', 0],
  ['A', 65],
  ['ab', 225],
])('derives the colour from the seed %j', (seed, hue) => {
  expect(avatarStyleFor(seed, 14)).toMatchObject({ background: `hsl(${hue} 50% 52%)`, fontSize: 14 });
});
