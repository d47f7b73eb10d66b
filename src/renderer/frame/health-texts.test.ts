/*
 * Pins the startup sentences on both sides of the one-minute change and beyond, and brackets the
 * wait after which a connecting agent counts as unanswered.
 */
import { expect, test } from 'vitest';
import { isUnanswered, startupText } from './health-texts.ts';

test.each([
  ['unknown', 0, '正在检测 PelvoDevu 运行环境… 已等待 0 秒，通常需要 10～30 秒'],
  ['starting', 59, 'PelvoDevu 服务启动中… 已等待 59 秒，通常需要 10～30 秒'],
  ['connecting', 60, '正在与 PelvoDevu 建立连接… 已等待 1 分 00 秒，较慢设备可能需要 1～3 分钟，请保持应用打开'],
  ['connecting', 200, '正在与 PelvoDevu 建立连接… 已等待 3 分 20 秒，这次启动比较慢，仍在进行，请保持应用打开'],
  [
    'preparing',
    75,
    '正在准备 PelvoDevu 运行环境… 已等待 1 分 15 秒，首次启动需解压运行时，可能需要约一分钟，请保持应用打开',
  ],
] as const)('%s after %i seconds', (phase, seconds, text) => {
  expect(startupText(phase, seconds)).toBe(text);
});

test('a slow agent is not offered for repair while it may still be starting', () => {
  // Fixes the limit between these waits: 210 seconds must not exceed it, 301 must.
  expect([210, 301].map((seconds) => isUnanswered('connecting', seconds))).toEqual([false, true]);
});
