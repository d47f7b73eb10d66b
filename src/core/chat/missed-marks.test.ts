import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { MissedMarks } from './missed-marks.ts';

test('marks outlive a quit, and are gone once a window has them', async () => {
  const root = await mkdtemp(join(tmpdir(), 'missed-marks-'));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  const user = { uid: 'u', key: 'u', root, signal: new AbortController().signal };
  const marks = new MissedMarks({ warn: () => undefined });
  await marks.enter(user);
  marks.add('c', { mark: 'failed', failure: { runId: 'r', at: 1 } });
  marks.add('c', { mark: 'read' });
  marks.add('d', { mark: 'unread' });
  await marks.leave();
  expect(marks.take()).toEqual([]);

  await marks.enter(user);
  expect(marks.take()).toEqual([
    { conversationId: 'c', mark: 'read', failure: { runId: 'r', at: 1 } },
    { conversationId: 'd', mark: 'unread' },
  ]);
  await marks.leave();
  await marks.enter(user);
  expect(marks.take()).toEqual([]);
});
