import { mkdir, mkdtemp, readdir, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { LocalCopies } from './local-copies.ts';

afterEach(() => void vi.useRealTimers());

const version = { size: 1, modifiedAt: '2026-01-02T00:00:00.000Z' };

async function setUp() {
  const dir = await mkdtemp(join(tmpdir(), 'copies-'));
  const copies = new LocalCopies(dir);
  onTestFinished(async () => {
    await copies.close();
    await rm(dir, { recursive: true, force: true });
  });
  async function write(name: string) {
    const path = join(dir, name);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, 'x');
    return { id: name, path, version, file: await stat(path) };
  }
  return { dir, write, copies };
}

test('every file of a large folder is found again, also after a restart', async () => {
  const { dir, write, copies } = await setUp();
  const added = await Promise.all(Array.from({ length: 600 }, (_, number) => write(`${number}.txt`)));
  await Promise.all(added.map((copy) => copies.addDownload(copy, copy.path)));
  const expected = added.map(({ id, path }) => ({ id, path, version, isChanged: false }));
  const find = (held: LocalCopies) => Promise.all(added.map(({ id, path }) => held.downloaded(id, path)));
  expect(await find(copies)).toMatchObject(expected);
  await expect.poll(() => find(new LocalCopies(dir))).toMatchObject(expected);
});

test('nobody waits for the digest of a large file, which later tells that it was saved without a change', async () => {
  const { dir, copies } = await setUp();
  const path = join(dir, 'film.mp4');
  await writeFile(path, Buffer.alloc(64 * 1024 * 1024));
  await copies.addDownload({ id: 'film', path, version, file: await stat(path) }, path);
  expect((await copies.at(path))?.original.digest).toBeUndefined();
  await expect.poll(async () => (await copies.at(path))?.original.digest).toBeDefined();
  await utimes(path, 1, 1);
  expect(await copies.at(path)).toMatchObject({ isChanged: false });
});

test('each cloud task has its own version of a file, or one from the time when they were not told apart', async () => {
  const { dir, write, copies } = await setUp();
  const file = await write('价格.csv');
  await copies.addOfTask({ ...file, id: '' });
  await writeFile(join(dir, '价格.csv'), 'new');
  await copies.addOfTask({ ...file, id: 'a', file: await stat(file.path) });
  const isChanged = async (id: string) => (await copies.ofTask(id, file.path))?.isChanged;
  expect([await isChanged('a'), await isChanged('b')]).toEqual([false, true]);
});

test('a copy that was opened long ago is deleted, unless it has changes, was opened again or is about to be sent', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 8 * 24 * 3600 * 1000 });
  const { dir, write, copies } = await setUp();
  const names = ['old', 'changed', 'again', 'unsent'];
  for (const name of names) await copies.addOpened(await write(`${name}/a.txt`));
  await writeFile(join(dir, 'old/a.txt.bak'), 'what an editor has kept');
  const download = await write('download/a.txt');
  await copies.addDownload(download, download.path);
  await writeFile(join(dir, 'changed/a.txt'), 'changed');
  vi.useRealTimers();
  copies.touch(join(dir, 'again/a.txt'));
  await copies.sweep(async (name) => name === 'unsent');
  const left = (await readdir(dir)).filter((name) => !name.endsWith('.json'));
  expect(left.toSorted()).toEqual(['again', 'changed', 'download', 'unsent']);
});
