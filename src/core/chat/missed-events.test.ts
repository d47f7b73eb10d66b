import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { delay } from '#shared/lib/async';
import { MissedEvents } from './missed-events.ts';

async function setUp() {
  const root = await mkdtemp(join(tmpdir(), 'missed-marks-'));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  const user = { uid: 'u', key: 'u', root, signal: new AbortController().signal };
  const page = { reload() {} };
  const onPageGone = (listener: () => void) => void (page.reload = listener);
  const missed = new MissedEvents({ log: { warn: () => undefined }, onPageGone });
  await missed.enter(user);
  return { missed, user, page };
}

test('what happens while a page is still opening is kept for it', async () => {
  const { missed, user, page } = await setUp();
  const marksAfter = (conversationId: string) => {
    missed.noteMark(conversationId, { mark: 'unread' });
    return missed.take().missedMarks;
  };
  expect(marksAfter('at the start')).toHaveLength(1);
  expect(marksAfter('while it follows')).toBeUndefined();
  page.reload();
  expect(marksAfter('during a reload')).toHaveLength(1);
  await missed.leave();
  await missed.enter(user);
  expect(marksAfter('during a sign-in')).toHaveLength(1);
  await missed.leave();
});

test('what happens after a page has gone is kept, even if the page was still waiting for its tasks', async () => {
  const { missed, page } = await setUp();
  missed.noteMark('before', { mark: 'unread' });
  const listing = { conversations: [], readEnvironments: [] };
  const late = missed.addTo(delay(10).then(() => listing));
  page.reload();
  expect(await late).toEqual(listing);
  missed.noteMark('after', { mark: 'unread' });
  const next = await missed.addTo(Promise.resolve(listing));
  expect(next.missedMarks?.map(({ conversationId }) => conversationId)).toEqual(['before', 'after']);
  await missed.leave();
});

test('marks and costs outlive a quit, and are gone once a page has them', async () => {
  const { missed, user } = await setUp();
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
