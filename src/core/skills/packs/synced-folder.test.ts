/*
 * Checks that `findSkillRoots` looks into folders that a directory listing reports as links. The
 * mock replaces `readdir` for the code under test, while the files themselves are real and lie in
 * a temporary folder.
 */
import * as fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findSkillRoots } from './unpack.ts';

// Windows lists the folders that a cloud drive has synced as links.
vi.mock('node:fs/promises', async (importOriginal) => {
  const real = await importOriginal<typeof fs>();
  const asLink = { isSymbolicLink: () => true, isDirectory: () => false, isFile: () => false };
  // Keeps the real names but describes each as a link, neither folder nor file, so a search that
  // relied on `isDirectory` would find nothing.
  const readdir = async (dir: string) => (await real.readdir(dir)).map((name) => ({ name, ...asLink }));
  return { ...real, readdir };
});

test('finds the skills in a synced folder', async () => {
  const dir = await fs.mkdtemp(join(tmpdir(), 'synced-'));
  onTestFinished(() => fs.rm(dir, { recursive: true }));
  for (const slug of ['a', 'b']) {
    await fs.mkdir(join(dir, slug));
    await fs.writeFile(join(dir, slug, 'SKILL.md'), '');
  }
  expect(await findSkillRoots(dir)).toEqual([join(dir, 'a'), join(dir, 'b')]);
});
