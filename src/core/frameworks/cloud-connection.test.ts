/*
 * Runs CloudConnection with a fake client and a fake memory sync that both write to one list,
 * which makes the order of their stops and starts testable.
 */
import { expect, test } from 'vitest';
import { CloudConnection } from './cloud-connection.ts';

async function setUp() {
  const steps: string[] = [];
  const config = { url: 'wss://old' };
  const connection = new CloudConnection({
    client: { start: ({ url, uid }) => steps.push(`start ${url} ${uid}`), stop: () => steps.push('stop') },
    url: () => config.url,
    onStarted() {},
    memorySync: () => ({
      stopMemorySync: async () => void steps.push('stop sync'),
      startMemorySyncForActiveUser: () => steps.push('start sync'),
    }),
  });
  await connection.enter({ uid: '7', key: 'k', root: '', signal: new AbortController().signal });
  // Entering has already logged a start, so the list is emptied in place.
  steps.length = 0;
  return { connection, config, steps };
}

test('a restart takes the new address, with memory sync stopped meanwhile', async () => {
  const { connection, config, steps } = await setUp();
  config.url = 'wss://new';
  await connection.restartCloudChat();
  expect(steps).toEqual(['stop sync', 'stop', 'start wss://new 7', 'start sync']);
});

test('a restart starts nothing for a user who has left meanwhile', async () => {
  const { connection, steps } = await setUp();
  // The restart pauses while memory sync stops, and leaving then clears the user. The single
  // `stop` comes from `leave`.
  await Promise.all([connection.restartCloudChat(), connection.leave()]);
  expect(steps).toEqual(['stop sync', 'stop']);
});
