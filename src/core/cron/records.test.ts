import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openCronJobMeta } from './job-meta.ts';
import { CronRunEnrichmentStore, CronSessionTranscriptStore } from './run-records.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'cron-records-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const log = { warn: (text: string) => expect.unreachable(text) };

test('damaged job records are normalized or left out', async () => {
  const odd = { scope: 'moon', source: 3, taskName: ' 周报 ', workspaceId: ' ' };
  await writeFile(join(folder, 'cron-job-meta.json'), JSON.stringify({ a: odd, b: 7 }));
  const metas = await openCronJobMeta(folder, log).read();
  expect([...metas]).toEqual([['a', { scope: 'my-pc', source: 'manual', taskName: '周报' }]]);
});

test('enriches runs with stored data, including data in the legacy file format', async () => {
  const run = { id: 'r1', taskId: 't', startedAt: 1, status: 'success' as const };
  await writeFile(join(folder, 'cron-run-enrichment.json'), JSON.stringify({ r1: { sessionId: 's1', updatedAt: 0 } }));
  const store = new CronRunEnrichmentStore(folder, log);
  store.patch('r1', { consumedPoints: 0 });
  store.patch('old', { sessionId: '' });
  expect(await store.enrich([run, { ...run, id: 'r2' }])).toEqual([
    { ...run, sessionId: 's1', consumedPoints: 0 },
    { ...run, id: 'r2' },
  ]);
  await store.close();
  const written = JSON.parse(await readFile(join(folder, 'cron-run-enrichment.json'), 'utf8')) as object;
  const r1 = { sessionId: 's1', consumedPoints: 0, updatedAt: expect.any(Number) as number };
  expect(written).toEqual({ version: 1, runs: { r1 } });
});

test('a transcript update keeps the fields it omits', async () => {
  const store = new CronSessionTranscriptStore(folder, log);
  store.upsert('s', { runId: 'r2', userPrompt: '二', startedAt: 20 });
  store.upsert('s', { runId: 'r1', userPrompt: '一', startedAt: 10, assistantText: '好' });
  store.upsert('s', { runId: 'r1', userPrompt: '一', startedAt: 10, assistantText: '', finishedAt: 15 });
  await store.close();
  expect(await new CronSessionTranscriptStore(folder, log).list('s')).toEqual([
    { runId: 'r1', userPrompt: '一', startedAt: 10, assistantText: '好', finishedAt: 15 },
    { runId: 'r2', userPrompt: '二', startedAt: 20 },
  ]);
});
