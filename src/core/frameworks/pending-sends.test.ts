import { expect, test } from 'vitest';
import type { AgentFramework } from './contract.ts';
import { PendingChatSends } from './pending-sends.ts';

const framework = { id: 'rezuvevoviz' } as AgentFramework;

test('a send waits only for earlier sends in the same conversation', async () => {
  const sends = new PendingChatSends();
  const first = sends.begin('a', framework);
  const second = sends.begin('a', framework);
  const third = sends.begin('a', framework);
  await sends.begin('b', framework).ready;

  const order: string[] = [];
  void second.ready.then(() => order.push('second'));
  void third.ready.then(() => order.push('third'));
  first.finish();
  await second.ready;
  await Promise.resolve();
  expect(order).toEqual(['second']);
  second.finish();
  await third.ready;
  third.finish();
  expect(sends.has('a')).toBe(false);
});

test('cancel aborts pending sends and returns the frameworks already called', () => {
  const sends = new PendingChatSends();
  const dispatched = sends.begin('a', framework);
  dispatched.dispatched = true;
  const waiting = sends.begin('a', { ...framework });

  expect(sends.cancel('a')).toEqual([framework]);
  expect(() => waiting.check()).toThrow(
    expect.objectContaining({ code: 'FRAMEWORK_CANCELLED', message: '任务已取消' }),
  );
});
