import { mkdtemp, readFile, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readJsonFile, writeFileAtomic } from '#core/base';
import { openCronJobMeta } from './job-meta.ts';
import { KeyedFile, type KeyedFileIo } from './keyed-file.ts';
import { CronRunEnrichmentStore, CronSessionTranscriptStore } from './run-records.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'cron-records-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const META = { scope: 'my-pc', source: 'manual' } as const;
const metaFile = () => join(folder, 'cron-job-meta.json');
const openWith = (io: Partial<KeyedFileIo>) =>
  new KeyedFile(metaFile(), { parse: (stored) => stored }, { readJsonFile, writeFileAtomic, ...io });

test('a temporarily locked file is not treated as empty', async () => {
  await openCronJobMeta(folder).change((metas) => void metas.set('a', META));
  const read = vi.fn(readJsonFile);
  const store = openWith({ readJsonFile: read as typeof readJsonFile });
  read.mockRejectedValueOnce(Object.assign(new Error('locked'), { code: 'EBUSY' }));
  await expect(store.change((metas) => void metas.set('b', META))).rejects.toThrow('locked');
  await store.change((metas) => void metas.set('b', META));
  expect([...(await openCronJobMeta(folder).all()).keys()]).toEqual(['a', 'b']);
});

test('a failed write discards the change', async () => {
  const store = openWith({ writeFileAtomic: () => Promise.reject(new Error('disk full')) });
  await expect(store.change((metas) => void metas.set('a', META))).rejects.toThrow('disk full');
  expect(await store.get('a')).toBeUndefined();
});

test('a corrupt file is moved aside and invalid records are normalized', async () => {
  await writeFile(metaFile(), '{"a": {"scope"');
  expect((await openCronJobMeta(folder).all()).size).toBe(0);
  expect(await readdir(folder)).toEqual([expect.stringMatching(/^cron-job-meta\.json\.damaged-/)]);

  const odd = { scope: 'moon', source: 3, taskName: ' 周报 ', workspaceId: ' ' };
  await writeFile(metaFile(), JSON.stringify({ a: odd, b: 7 }));
  expect([...(await openCronJobMeta(folder).all())]).toEqual([['a', { ...META, taskName: '周报' }]]);
});

test('records that are written in several pieces are all read back', async () => {
  const open = () => new KeyedFile(metaFile(), { parse: String, member: 'texts' });
  const texts = Array.from({ length: 5 }, (_, index) => [`"${index}"`, '长'.repeat(100_000)] as const);
  await open().change((all) => texts.forEach(([id, text]) => all.set(id, text)));
  expect([...(await open().all())]).toEqual(texts);
  await open().change((all) => all.clear());
  expect((await open().all()).size).toBe(0);
});

test('enriches runs with stored data, including data in the legacy file format', async () => {
  const run = { id: 'r1', taskId: 't', startedAt: 1, status: 'success' as const };
  await writeFile(join(folder, 'cron-run-enrichment.json'), JSON.stringify({ r1: { sessionId: 's1', updatedAt: 0 } }));
  const store = new CronRunEnrichmentStore(folder);
  await store.patch('r1', { consumedPoints: 0 });
  await store.patch('old', { sessionId: '' });
  expect(await store.enrich([run, { ...run, id: 'r2' }])).toEqual([
    { ...run, sessionId: 's1', consumedPoints: 0 },
    { ...run, id: 'r2' },
  ]);
  const written = JSON.parse(await readFile(join(folder, 'cron-run-enrichment.json'), 'utf8')) as object;
  const r1 = { sessionId: 's1', consumedPoints: 0, updatedAt: expect.any(Number) as number };
  expect(written).toEqual({ version: 1, runs: { r1 } });
});

test('a transcript update keeps the fields it omits', async () => {
  const store = new CronSessionTranscriptStore(folder);
  await store.upsert('s', { runId: 'r2', userPrompt: '二', startedAt: 20 });
  await store.upsert('s', { runId: 'r1', userPrompt: '一', startedAt: 10, assistantText: '好' });
  await store.upsert('s', { runId: 'r1', userPrompt: '一', startedAt: 10, assistantText: '', finishedAt: 15 });
  expect(await new CronSessionTranscriptStore(folder).list('s')).toEqual([
    { runId: 'r1', userPrompt: '一', startedAt: 10, assistantText: '好', finishedAt: 15 },
    { runId: 'r2', userPrompt: '二', startedAt: 20 },
  ]);
});
