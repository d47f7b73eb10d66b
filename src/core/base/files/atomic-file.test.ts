import * as fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { writeFileAtomic } from './atomic-file.ts';

/** How often another program still prevents the new file from being renamed. */
let refusals: number;

vi.mock('node:fs/promises', async (importOriginal) => {
  const real = await importOriginal<typeof fs>();
  const rename: typeof fs.rename = async (from, to) => {
    refusals -= 1;
    if (refusals >= 0) throw Object.assign(new Error('in use'), { code: 'EBUSY' });
    return real.rename(from, to);
  };
  return { ...real, rename };
});

test.each([
  ['while another program holds the new one', 1, ['a.txt']],
  ['for good', 9, ['a.txt.tmp']],
])('a replacement that takes the old file away loses nothing %s', async (_, count, names) => {
  const dir = await fs.mkdtemp(join(tmpdir(), 'atomic-'));
  onTestFinished(() => fs.rm(dir, { recursive: true }));
  const path = join(dir, 'a.txt');
  await fs.writeFile(path, 'old');
  refusals = count;
  await writeFileAtomic(path, 'new', {
    temporarySuffix: '.tmp',
    busyWaitsMs: [1],
    confirm: () => fs.access(path),
    async replace() {
      await fs.rm(path);
      throw new Error('half done');
    },
  }).catch(() => undefined);
  expect(await fs.readdir(dir)).toEqual(names);
  expect(String(await fs.readFile(join(dir, names[0]!)))).toBe('new');
});
