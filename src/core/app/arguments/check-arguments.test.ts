import { expect, test, vi } from 'vitest';
import type { BridgeHandlers } from '#shared/bridge/contract';
import { checkArguments } from './check-arguments.ts';

function checkedCall(channel: string) {
  const [area, name] = channel.split('.') as [string, string];
  const handler = vi.fn();
  const log = { warn: vi.fn() };
  const checked = checkArguments({ [area]: { [name]: handler } } as unknown as BridgeHandlers, log);
  const call = (checked as unknown as Record<string, Record<string, (...args: unknown[]) => unknown>>)[area]![name]!;
  return { call, handler, log };
}

test.each([
  ['feedback.submit', []],
  ['dock.watchFiles', [{ paths: 'a' }]],
  ['models.setCatalog', [[1]]],
  ['cron.create', [{ name: 'a', prompt: 'b', schedule: { kind: 'once' } }]],
  ['chat.deleteConversations', [[null]]],
  ['rezuvevoviz.setModelConfig', [{ apiBase: '', modelName: '', customHeaders: '', apiKey: ['secret'] }]],
])('%s rejects a wrong argument before its handler runs', (channel, args) => {
  const { call, handler, log } = checkedCall(channel);
  expect(() => call(...args)).toThrow(expect.objectContaining({ code: 'INVALID_ARGUMENT' }));
  expect(handler).not.toHaveBeenCalled();
  expect(String(log.warn.mock.calls)).not.toContain('secret');
});

test.each([
  ['dock.watchFiles', [{ paths: [], unlisted: 1 }]],
  ['files.riskCheck', [{}]],
  ['files.uploadCloud', [7]],
])('%s receives its arguments unchanged', (channel, args) => {
  const { call, handler } = checkedCall(channel);
  call(...args);
  expect(handler).toHaveBeenCalledWith(...args);
});
