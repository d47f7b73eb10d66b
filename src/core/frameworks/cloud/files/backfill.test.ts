import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CloudDownloadResult, DownloadCloudFile } from '#core/drive';
import { CloudStore } from '../store/cloud-store.ts';
import { temporaryFolder } from '../testing/scripted-cloud.ts';
import { CloudFileBackfillService } from './backfill.ts';
import { findCloudFileCopy, listCloudFileCopies } from './copies.ts';
import { riskPendingDir, sweepRiskPendingDir } from './quarantine.ts';

const urlOf = (name: string) => `https://files.test/${name}?signature=secret`;

async function setUp(...names: string[]) {
  const folder = await temporaryFolder();
  const store = new CloudStore();
  const { id } = store.create();
  store.appendAssistantMessage(
    id,
    '',
    names.map((name) => ({ type: 'file', name, url: urlOf(name) })),
  );
  const downloader = vi.fn<DownloadCloudFile>(async ({ destDir, fileName }) => {
    if (fileName.startsWith('broken')) return { ok: false, error: '失败', status: 500 };
    mkdirSync(destDir, { recursive: true });
    writeFileSync(join(destDir, fileName), '');
    return { ok: true, path: join(destDir, fileName) };
  });
  const logged: string[] = [];
  const backfill: CloudFileBackfillService = new CloudFileBackfillService({
    store,
    downloader,
    destDir: () => folder,
    fileModerator: async ({ name }) => (name.startsWith('bad') ? 'reject' : 'accept'),
    // The window reads a changed conversation again, and every read sweeps it.
    onConversationsChanged: () => backfill.sweepConversation(id),
    logger: { info: (line) => void logged.push(line), warn: (line) => void logged.push(line) },
  });
  const states = () =>
    store
      .getMessages(id)[0]!
      .blocks.filter((block) => block.type === 'file')
      .map(({ fileError, sourceUrl }) => fileError ?? (sourceUrl ? 'local' : 'remote'));
  return { backfill, downloader, folder, id, states, logged };
}

test('a sweep handles each file once, however often it is repeated', async () => {
  const { backfill, downloader, folder, id, states, logged } = await setUp('bad.txt', 'broken', 'bad.mp4', 'a.mp4');
  backfill.sweepConversation(id);
  await expect.poll(states).toEqual(['risk-rejected', 'remote', 'risk-rejected', 'local']);
  backfill.sweepConversation(id);
  expect(downloader.mock.calls.map(([{ fileName }]) => fileName)).toEqual(['broken', 'bad.mp4', 'a.mp4']);
  expect(readdirSync(folder, { recursive: true })).toEqual(['.risk-pending', 'a.mp4']);
  expect(logged.join('\n')).not.toContain('secret');
});

test('a forced download is moderated too', async () => {
  const { backfill, downloader, id, states } = await setUp('bad.txt');
  expect(await backfill.forceDownload(id, urlOf('bad.txt'), 'bad.txt')).toMatchObject({ ok: false });
  expect([states(), downloader.mock.calls]).toEqual([['risk-rejected'], []]);
});

test('a download that ends after a reset changes nothing', async () => {
  const { backfill, downloader, id, states } = await setUp('a.txt');
  downloader.mockImplementation(async () => {
    backfill.reset();
    return { ok: true, path: '/a.txt' };
  });
  expect(await backfill.forceDownload(id, urlOf('a.txt'), 'a.txt')).toEqual({ ok: false, error: '下载已取消' });
  expect(states()).toEqual(['remote']);
});

test.each<[CloudDownloadResult, number]>([
  [{ ok: false, error: '失败', status: 500 }, 3],
  [{ ok: false, error: '过期', status: 403 }, 1],
  [{ ok: true, path: '/a.txt' }, 1],
])('with the result %o, the retries make %i attempts', async (result, attempts) => {
  const { backfill, downloader, id } = await setUp('a.txt');
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  downloader.mockResolvedValue(result);
  backfill.scheduleRetry(id, urlOf('a.txt'), 'a.txt');
  backfill.scheduleRetry(id, urlOf('a.txt'), 'a.txt');
  await vi.runAllTimersAsync();
  expect(downloader).toHaveBeenCalledTimes(attempts);
});

test("a turn's file is downloaded before those that wait, only once, and again if that fails", async () => {
  const { backfill, downloader, id, states } = await setUp('old.txt', 'waiting.txt', 'new.txt');
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let fail = () => {};
  const failing = new Promise<CloudDownloadResult>((resolve) => (fail = () => resolve({ ok: false, error: '失败' })));
  const endless = new Promise<CloudDownloadResult>(() => {});
  downloader.mockReturnValueOnce(endless).mockReturnValueOnce(failing);
  backfill.sweepConversation(id);
  const fetching = backfill.fetch({ name: 'new.txt', url: urlOf('new.txt'), sessionId: id });
  await vi.advanceTimersByTimeAsync(0);
  backfill.sweepConversation(id);
  fail();
  expect(await fetching).toMatchObject({ kind: 'failed' });
  await vi.runAllTimersAsync();
  expect(downloader.mock.calls.map(([{ fileName }]) => fileName)).toEqual(['old.txt', 'new.txt', 'new.txt']);
  expect(states()).toEqual(['remote', 'remote', 'local']);
});

test('the quarantine loses only its stale files', async () => {
  const folder = await temporaryFolder();
  const quarantine = riskPendingDir(folder);
  mkdirSync(quarantine);
  for (const name of ['fresh', 'stale']) writeFileSync(join(quarantine, name), '');
  utimesSync(join(quarantine, 'stale'), 1, 1);
  await sweepRiskPendingDir(folder);
  expect(readdirSync(quarantine)).toEqual(['fresh']);
});

test('copies are found by their name in any case, then by a number', async () => {
  const folder = await temporaryFolder();
  for (const name of ['a (1).txt', 'A.TXT', 'a.md', 'ab.txt']) writeFileSync(join(folder, name), name);
  const [exact, numbered] = [join(folder, 'A.TXT'), join(folder, 'a (1).txt')];
  expect(await listCloudFileCopies([join(folder, 'missing'), folder], 'a.txt')).toEqual([exact, numbered]);
  expect(await findCloudFileCopy([folder], 'a.txt', { excludePaths: new Set([exact.toLowerCase()]) })).toBe(numbered);
  expect(await findCloudFileCopy([folder], 'a.txt', { expectedBytes: 1 })).toBeNull();
});
