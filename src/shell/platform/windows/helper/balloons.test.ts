/*
 * Tests how notifications are cut to a balloon's space, and that they are handed over one at a
 * time with the key a click belongs to.
 */
import { expect, test } from 'vitest';
import type { BalloonTexts } from '../native/tray-icon.ts';
import { Balloons, balloonTexts } from './balloons.ts';

// A title of 63 units still fits. One of 64 becomes 62 and the ellipsis. The key emoji takes two
// units, of which only one would fit, so it is dropped whole.
test.each([
  [
    { title: '标题', body: '正文' },
    { title: '标题', text: '正文' },
  ],
  // Windows shows no balloon without a text.
  [{ title: '标题' }, { title: '', text: '标题' }],
  [
    { title: 'a'.repeat(63), body: 'b'.repeat(255) },
    { title: 'a'.repeat(63), text: 'b'.repeat(255) },
  ],
  [
    { title: 'a'.repeat(64), body: 'b'.repeat(256) },
    { title: `${'a'.repeat(62)}…`, text: `${'b'.repeat(254)}…` },
  ],
  [
    { title: `${'a'.repeat(61)}🔑 b`, body: '正文' },
    { title: `${'a'.repeat(61)}…`, text: '正文' },
  ],
])('fits %j into the space of a balloon', (notification, texts) => {
  expect(balloonTexts({ ...notification, key: 'k' })).toEqual(texts);
});

test('a click belongs to the balloon that is shown, and the next one waits until that has gone', () => {
  const shown: BalloonTexts[] = [];
  const balloons = new Balloons((texts) => shown.push(texts));
  balloons.add({ title: '一', key: '1' });
  balloons.add({ title: '二', key: '2' });
  expect([balloons.clickKey, shown.length]).toEqual(['1', 1]);
  balloons.next();
  expect([balloons.clickKey, shown.length]).toEqual(['2', 2]);
  // The last one can still be clicked in the notification centre.
  balloons.next();
  expect(balloons.clickKey).toBe('2');
  balloons.add({ title: '三', key: '3' });
  expect(shown.at(-1)).toEqual({ title: '', text: '三' });
  // The user signs out.
  balloons.add({ title: '四', key: '4' });
  // The fourth notification still waits behind the third. Clearing drops it and sends empty texts
  // for the shown one, so next() finds nothing to add.
  balloons.clear();
  balloons.next();
  expect(shown.slice(3)).toEqual([{ title: '', text: '' }]);
});
