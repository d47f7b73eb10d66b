import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { MissedEvents } from './missed-events.ts';

test('marks and costs outlive a quit, and are gone once a window has them', async () => {
  const root = await mkdtemp(join(tmpdir(), 'missed-marks-'));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  const user = { uid: 'u', key: 'u', root, signal: new AbortController().signal };
  const missed = new MissedEvents({ log: { warn: () => undefined }, windowCount: () => 0 });
  await missed.enter(user);
  missed.noteMark('c', { mark: 'failed', failure: { runId: 'r', at: 1 } });
  missed.noteMark('c', { mark: 'read' });
  missed.noteMark('d', { mark: 'unread' });
  const cost = { conversationId: 'c', interactionId: 'r', consumedPoints: 3, at: 1 };
  missed.noteCost(cost);
  await missed.leave();
  expect(missed.take()).toEqual({});

  await missed.enter(user);
  expect(missed.take()).toEqual({
    missedMarks: [
      { conversationId: 'c', mark: 'read', failure: { runId: 'r', at: 1 } },
      { conversationId: 'd', mark: 'unread' },
    ],
    missedCosts: [cost],
  });
  await missed.leave();
  await missed.enter(user);
  expect(missed.take()).toEqual({});
});
