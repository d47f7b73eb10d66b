/*
 * Runs the real update service on real temporary folders, with the market's catalog, the download
 * and the agent's activity replaced. A test publishes an address, which also runs a check, and
 * then looks at the skill's files, its marker or the service's state. The content of a fake pack
 * follows from its address, so a test chooses by the address alone whether the content changes.
 */
import { rmSync, utimesSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ZarnError } from '#shared/lib/errors';
import { PAGE_QUERY_PATH } from '#shared/skills/gallery';
import { buildPack, signPack } from '../../../../dev/cloud/gallery/packs.ts';
import type { Gallery } from '../gallery/client.ts';
import { readSkillStatus, setSkillEnabled } from '../install/installed.ts';
import { readSkillOrigin, writeSkillOrigin } from '../packs/origin.ts';
import { createUserFolder, skillText, writeFiles } from '../testing/user-folder.ts';
import { type SkillCatalogEntry, fetchCatalog } from './catalog.ts';
import { SkillUpdateService } from './update-service.ts';

async function setUp() {
  const folder = createUserFolder();
  const dir = writeFiles(join(folder.skillsDir, 'a'), { 'SKILL.md': 'one' });
  await writeSkillOrigin(dir, { source: 'market', sourceUrl: 'https://h/one' });
  const catalog = new Map<string, SkillCatalogEntry>();
  const deps = {
    ...folder,
    enabled: true,
    user: () => folder.user,
    fetchCatalog: vi.fn(async () => catalog),
    // The pack's text is the first segment of its address.
    downloader: vi.fn((url: string, file: string) => writeFile(file, buildPack({ 'SKILL.md': url.split('/')[3]! }))),
    isWorking: vi.fn(() => false),
    setSkillAutoUpdate: async () => {},
    refreshSkills: vi.fn(async () => {}),
    onChanged: () => {},
    onSkillUpdated: () => {},
  };
  const service = new SkillUpdateService(deps);
  // Replaces the slug's entry and waits for a whole check. Entries published before under other
  // slugs stay in the catalog and are checked again.
  const publish = (path: string, more = {}, slug = 'a') => {
    catalog.set(slug, { slug, name: slug, packUrl: `https://h/${path}`, ...more });
    return service.checkNow();
  };
  return { ...deps, dir, service, publish };
}

test('only a new address with new content replaces a skill', async () => {
  const { service, publish, downloader, refreshSkills, dir, read } = await setUp();
  // Without its query this is the address in the marker, so there is nothing to download.
  await publish('one?grant=2');
  expect(downloader).not.toHaveBeenCalled();
  // A new address whose first segment is still `one`, so the pack is downloaded but has the same
  // content. Only the marker moves on.
  await publish('one/again');
  expect(await readSkillOrigin(dir)).toMatchObject({ sourceUrl: 'https://h/one/again' });
  await publish('two');
  expect(read('a/SKILL.md')).toBe('two');
  // A check that finds nothing new keeps the list of what was replaced before.
  await publish('two');
  expect(service.getState()).toMatchObject({ checking: false, updated: [{ slug: 'a' }], failed: [] });
  expect(refreshSkills).toHaveBeenCalledOnce();
});

test("a built-in skill gets a baseline first, and the user's own skill never does", async () => {
  const { publish, skillsDir, read } = await setUp();
  writeFiles(skillsDir, { 'core/SKILL.md': 'shipped', 'mine/SKILL.md': 'own' });
  await writeSkillOrigin(join(skillsDir, 'core'), { source: 'builtin' });
  await publish('one', {}, 'core');
  await publish('one', {}, 'mine');
  expect(read('core/SKILL.md')).toBe('shipped');
  await publish('two', {}, 'core');
  await publish('two', {}, 'mine');
  expect([read('core/SKILL.md'), read('mine/SKILL.md')]).toEqual(['two', 'own']);
});

test('a skill that is uninstalled during the download of its update does not come back', async () => {
  const { publish, downloader, dir, slugs } = await setUp();
  // Deletes the skill after its pack has arrived. The marker is read again after the download and
  // is gone by then, so the update stops before the swap.
  downloader.mockImplementationOnce(async (_url, file) => {
    await writeFile(file, buildPack({ 'SKILL.md': 'two' }));
    rmSync(dir, { recursive: true });
  });
  await publish('two');
  expect(slugs()).toEqual([]);
});

test('an update waits for the end of a task, and says so', async () => {
  const { service, publish, isWorking, read } = await setUp();
  onTestFinished(() => service.stop());
  isWorking.mockReturnValue(true);
  await publish('two');
  expect(service.getState()).toMatchObject({ checking: false, postponed: 1, updated: [] });
  expect(read('a/SKILL.md')).toBe('one');
  isWorking.mockReturnValue(false);
  // Nothing is published again here. The service has to notice by itself that the task has ended,
  // and the poll gives it time for that.
  await expect.poll(() => service.getState()).toMatchObject({ postponed: 0, updated: [{ slug: 'a' }] });
  expect(read('a/SKILL.md')).toBe('two');
});

test('a check during which the updates are switched off installs nothing later', async () => {
  const { service, publish, isWorking, fetchCatalog } = await setUp();
  onTestFinished(() => service.stop());
  // With a task running, the update would be postponed and installed later. That leftover is what
  // must not exist once the updates are off.
  isWorking.mockReturnValue(true);
  const read = fetchCatalog.getMockImplementation()!;
  // Switches the updates off while the check waits for the catalog, then returns the catalog as
  // usual, so the check goes on with a valid answer.
  fetchCatalog.mockImplementationOnce(async () => {
    await service.setEnabled(false);
    return read();
  });
  await publish('two');
  expect(service.getState()).toMatchObject({ enabled: false, postponed: 0, updated: [] });
});

test.each([
  ['of today', undefined],
  // Earlier versions stored no digest of the folder.
  ['of an earlier version', JSON.stringify({ source: 'market', sourceUrl: 'https://h/one' })],
])('a skill with a marker %s is updated, and keeps the files that it has written itself', async (_, marker) => {
  const { publish, dir, read } = await setUp();
  // The first case keeps the marker from `setUp` and adds a file of the skill's own. The second
  // replaces the marker with one that has no digest to compare, and writes no such file, which is
  // why the test returns early for it.
  if (marker) writeFiles(dir, { '.zarn-origin.json': marker });
  else writeFiles(dir, { 'data/seen.json': '[1]' });
  // Ten seconds ahead, so that the file is clearly later than the marker, however coarse the dates
  // of the file system are.
  const later = new Date(Date.now() + 10_000);
  if (!marker) utimesSync(join(dir, 'data/seen.json'), later, later);
  await publish('two');
  expect(read('a/SKILL.md')).toBe('two');
  if (marker) return;
  expect(read('a/data/seen.json')).toBe('[1]');
  // The first update has copied the file and written a new marker, so the date is set again for
  // the second round.
  utimesSync(join(dir, 'data/seen.json'), later, later);
  await publish('three');
  expect([read('a/SKILL.md'), read('a/data/seen.json')]).toEqual(['three', '[1]']);
});

test('an update that copies the new version also keeps them', async () => {
  vi.stubEnv('ZARN_SKILL_INSTALL_MODE', ' COPY ');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { publish, dir, read } = await setUp();
  writeFiles(dir, { 'data/seen.json': '[1]' });
  const later = new Date(Date.now() + 10_000);
  // Set just once, before the first update. In the second round the file has to be recognised by
  // the date that the first update left on it.
  utimesSync(join(dir, 'data/seen.json'), later, later);
  for (const text of ['two', 'three']) {
    await publish(text);
    expect([read('a/SKILL.md'), read('a/data/seen.json')]).toEqual([text, '[1]']);
  }
});

test('a skill that the user has changed is left alone', async () => {
  const { service, publish, dir, read, downloader } = await setUp();
  const installed = await readSkillOrigin(dir);
  writeFiles(dir, { 'SKILL.md': 'one, adapted' });
  await publish('two');
  expect(service.getState()).toMatchObject({ adapted: ['a'], postponed: 0, failed: [] });
  expect(read('a/SKILL.md')).toBe('one, adapted');
  // The change is noticed before the download, so an adapted skill costs no traffic.
  expect(downloader).not.toHaveBeenCalled();
  writeFiles(dir, { 'SKILL.md': 'one' });
  // The restored `SKILL.md` is now newer than the marker. Writing the same marker again after it
  // makes the skill count as unchanged, and the next check installs `two`.
  await writeSkillOrigin(dir, installed!);
  await publish('two');
  expect(service.getState()).toMatchObject({ adapted: [], updated: [{ slug: 'a' }] });
});

test('a skill that is switched off stays so if its new version has another name', async () => {
  const { userRoot, publish, downloader } = await setUp();
  await setSkillEnabled(userRoot, 'a', false);
  // The slug stays `a`, but the new `SKILL.md` calls the skill `b`. A switch that was stored under
  // the old name alone would be lost here.
  downloader.mockImplementationOnce((_url, file) => writeFile(file, buildPack({ 'SKILL.md': skillText('b') })));
  await publish('two');
  expect(await readSkillStatus(userRoot, 'a')).toMatchObject({ isEnabled: false });
});

test('the catalog has the skills that only a column lists, in whatever order', async () => {
  const item = (slug: string) => ({ contentId: slug, contentExtendParam: { packUrl: 'https://h/p' } });
  const byDownloads = ['popular', 'a', 'b'].map(item);
  // The page lists just `a`, and the column has all three in another order. The reply honours
  // `start`, so `popular` and `b` are found only if the column is read from a point that includes
  // them, and not from behind the page's single entry.
  const postGalleryJson = async (path: string, { paginationReq }: { paginationReq?: { start: number } }) =>
    path === PAGE_QUERY_PATH
      ? { contents: [{ pages: [{ pageId: 'p', columns: [{ columnId: 'c', contents: [item('a')] }] }] }] }
      : { contents: byDownloads.slice(paginationReq!.start), hasMore: false };
  const gallery = { postGalleryJson, terminalInfo: () => ({}) } as unknown as Gallery;
  expect([...(await fetchCatalog(gallery)).keys()].sort()).toEqual(['a', 'b', 'popular']);
});

test("a user's skills stay as they are once they have left, even if a new pack has arrived", async () => {
  const { publish, downloader, leave, read } = await setUp();
  // Aborts the user's signal when the pack is already on disk. The update checks the signal again
  // before it touches the skill, and `publish` still resolves.
  downloader.mockImplementationOnce(async (_url, file) => {
    await writeFile(file, buildPack({ 'SKILL.md': 'two' }));
    leave.abort();
  });
  await publish('two');
  expect(read('a/SKILL.md')).toBe('one');
});

test('a failed update no longer counts as failed once a later check has made it', async () => {
  const { service, publish, downloader } = await setUp();
  // Fails a single download. The second `publish` uses the same address and gets the normal pack,
  // so the entry in `failed` has to give way to one in `updated`.
  downloader.mockRejectedValueOnce(new ZarnError('offline', 'OFFLINE'));
  await publish('two');
  expect(service.getState().failed).toMatchObject([{ slug: 'a', error: expect.stringContaining('offline') }]);
  await publish('two');
  expect(service.getState()).toMatchObject({ updated: [{ slug: 'a' }], failed: [] });
});

test('a pack whose signature does not hold is paused after three failures', async () => {
  const { service, publish, downloader, read } = await setUp();
  // A genuine signature, but for other contents, so the key and the format are fine and only the
  // comparison with this pack fails.
  const { signature, pubKey } = signPack({ other: 'content' });
  for (let check = 0; check < 4; check += 1) await publish('two', { signature, signaturePubKey: pubKey });
  // Four checks, three downloads: the fourth leaves the pack alone. The error from before stays in
  // `failed`, as a single entry.
  expect(downloader).toHaveBeenCalledTimes(3);
  expect(read('a/SKILL.md')).toBe('one');
  expect(service.getState().failed).toEqual([
    expect.objectContaining({ error: expect.stringContaining('签名校验失败') }),
  ]);
});

test('repeated starts arm one timer, and the switch clears it', async () => {
  const { service } = await setUp();
  // Switched on after `setUp`, so that its work with real files is done before the clock stands
  // still.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  service.start();
  service.start();
  expect(vi.getTimerCount()).toBe(2);
  await service.setEnabled(false);
  service.start();
  expect(vi.getTimerCount()).toBe(0);
});
