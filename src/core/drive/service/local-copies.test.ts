import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { LocalCopies } from './local-copies.ts';

test('every file of a large folder is found again, also after a restart', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'copies-'));
  onTestFinished(() => rm(dir, { recursive: true, force: true }));
  const file = join(dir, 'copies.json');
  const paths = Array.from({ length: 600 }, (_, number) => join(dir, `${number}.txt`));
  const version = { size: 1, modifiedAt: null };
  const copies = new LocalCopies(file);
  for (const path of paths) {
    await writeFile(path, 'x');
    await copies.add(path, path, path, version);
  }
  const find = (held: LocalCopies) => Promise.all(paths.map((path) => held.find(path, path, version)));
  expect(await find(copies)).toEqual(paths);
  await expect.poll(() => find(new LocalCopies(file))).toEqual(paths);
});
