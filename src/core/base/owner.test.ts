/*
 * Checks the order in which `Owner` runs its disposers, with one event list for both disposers and
 * logged warnings.
 */
import { expect, test } from 'vitest';
import { Owner } from './owner.ts';

test('disposes in reverse order, even when a disposer throws', async () => {
  const events: string[] = [];
  const owner = new Owner({ warn: (message) => events.push(message) });
  owner.add(() => void events.push('first'));
  owner.add(() => Promise.reject(new Error('stuck')));
  owner.add(() => void events.push('last'));
  await owner.dispose();
  expect(events).toEqual(['last', '[app] 资源关闭失败: Error: stuck', 'first']);

  // Simulates a service that was still starting when the application quit.
  owner.add(() => void events.push('late'));
  // No await is needed, because `add` runs the disposer synchronously, up to the first `await`.
  expect(events.at(-1)).toBe('late');
});
