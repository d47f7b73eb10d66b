import { rmSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { buildPack, signPack } from '../../../../dev/cloud/gallery/packs.ts';
import { readSkillOrigin, writeSkillOrigin } from '../packs/origin.ts';
import { createUserFolder, writeFiles } from '../testing/user-folder.ts';
import type { SkillCatalogEntry } from './catalog.ts';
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
    hasActiveRun: vi.fn(() => false),
    setSkillAutoUpdate: async () => {},
    refreshSkills: vi.fn(async () => {}),
    onChanged: () => {},
    onSkillUpdated: () => {},
  };
  const service = new SkillUpdateService(deps);
  const publish = (path: string, more = {}, slug = 'a') => {
    catalog.set(slug, { slug, name: slug, packUrl: `https://h/${path}`, ...more });
    return service.checkNow();
  };
  return { ...deps, dir, service, publish };
}

test('only a new address with new content replaces a skill', async () => {
  const { service, publish, downloader, refreshSkills, dir, read } = await setUp();
  await publish('one?grant=2');
  expect(downloader).not.toHaveBeenCalled();
  await publish('one/again');
  expect(await readSkillOrigin(dir)).toMatchObject({ sourceUrl: 'https://h/one/again' });
  await publish('two');
  expect(read('a/SKILL.md')).toBe('two');
  expect(service.getState()).toMatchObject({ checking: false, updated: [{ slug: 'a' }], failed: [] });
  expect(refreshSkills).toHaveBeenCalledOnce();
});

test("a built-in skill gets a baseline first, and the user's own skill never does", async () => {
  const { publish, ship, skillsDir, read } = await setUp();
  ship({ slug: 'core' });
  writeFiles(skillsDir, { 'core/SKILL.md': 'shipped', 'mine/SKILL.md': 'own' });
  await publish('one', {}, 'core');
  await publish('one', {}, 'mine');
  expect(read('core/SKILL.md')).toBe('shipped');
  await publish('two', {}, 'core');
  await publish('two', {}, 'mine');
  expect([read('core/SKILL.md'), read('mine/SKILL.md')]).toEqual(['two', 'own']);
});

test('a skill that is uninstalled while the update waits for a chat does not come back', async () => {
  const { publish, hasActiveRun, dir, slugs } = await setUp();
  hasActiveRun.mockImplementationOnce(() => {
    rmSync(dir, { recursive: true });
    return true;
  });
  await publish('two');
  expect(slugs()).toEqual([]);
});

test("a user's skills stay as they are once they have left, even if a new pack has arrived", async () => {
  const { publish, downloader, leave, read } = await setUp();
  downloader.mockImplementationOnce(async (_url, file) => {
    await writeFile(file, buildPack({ 'SKILL.md': 'two' }));
    leave.abort();
  });
  await publish('two');
  expect(read('a/SKILL.md')).toBe('one');
});

test('a failed update no longer counts as failed once a later check has made it', async () => {
  const { service, publish, downloader } = await setUp();
  downloader.mockRejectedValueOnce(new Error('offline'));
  await publish('two');
  expect(service.getState().failed).toMatchObject([{ slug: 'a', error: expect.stringContaining('offline') }]);
  await publish('two');
  expect(service.getState()).toMatchObject({ updated: [{ slug: 'a' }], failed: [] });
});

test('a pack whose signature does not hold is paused after three failures', async () => {
  const { service, publish, downloader, read } = await setUp();
  const { signature, pubKey } = signPack({ other: 'content' });
  for (let check = 0; check < 4; check += 1) await publish('two', { signature, signaturePubKey: pubKey });
  expect(downloader).toHaveBeenCalledTimes(3);
  expect(read('a/SKILL.md')).toBe('one');
  expect(service.getState().failed).toEqual([
    expect.objectContaining({ error: expect.stringContaining('签名校验失败') }),
  ]);
});

test('repeated starts arm one timer, and the switch clears it', async () => {
  const { service } = await setUp();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  service.start();
  service.start();
  expect(vi.getTimerCount()).toBe(2);
  await service.setEnabled(false);
  service.start();
  expect(vi.getTimerCount()).toBe(0);
});
