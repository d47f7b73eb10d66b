import { expect, it } from 'vitest';
import { downloadLabel, installProgress } from './update-progress.ts';

it.each([
  ['下载中 0%', { status: 'downloading', downloadTotal: 10 }],
  ['下载中 100%', { status: 'downloading', downloadBytes: 11, downloadTotal: 10 }],
  ['下载中 1.5 MB', { status: 'downloading', downloadBytes: 1.5 * 1048576 }],
  ['下载中…', { status: 'downloading', downloadBytes: 0 }],
  ['重试更新', { status: 'available', error: '失败', installReady: true }],
  ['重新下载', { status: 'available', error: '失败' }],
  ['立马重启', { status: 'available', installReady: true }],
  ['下载更新', { status: 'available' }],
] as const)('labels the button "%s"', (label, state) => expect(downloadLabel(state)).toBe(label));

it('eases install progress towards 90%', () => {
  expect([0, 7000, 14_000, 100_000].map(installProgress)).toEqual([8, 70, 90, 90]);
});
