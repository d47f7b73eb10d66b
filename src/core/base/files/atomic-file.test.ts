import * as fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { writeFileAtomic } from './atomic-file.ts';
import { discardPath } from './remove-path.ts';

/** Until then, another program holds each new file, and Windows neither moves nor removes it. */
let heldUntil: number;

vi.mock('node:fs/promises', async (importOriginal) => {
  const real = await importOriginal<typeof fs>();
  const requireFree = () => {
    if (Date.now() < heldUntil) throw Object.assign(new Error('in use'), { code: 'EBUSY' });
  };
  return {
    ...real,
    rename: async (from: string, to: string) => (requireFree(), real.rename(from, to)),
    rm: async (path: string, options: object) => (requireFree(), real.rm(path, options)),
  };
});

let dir: string;
let path: string;

beforeEach(async () => {
  heldUntil = 0;
  dir = await fs.mkdtemp(join(tmpdir(), 'atomic-'));
  path = join(dir, 'a.txt');
  await fs.writeFile(path, 'old');
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] });
  const clock = setInterval(() => vi.advanceTimersByTime(10), 0);
  onTestFinished(async () => {
    clearInterval(clock);
    vi.useRealTimers();
    heldUntil = 0;
    await fs.rm(dir, { recursive: true });
  });
});

test.each([
  ['while another program holds the new one for seconds', 4000, ['a.txt']],
  ['for good', Infinity, ['a.txt.tmp']],
])('a replacement that takes the old file away loses nothing %s', async (_, heldMs, names) => {
  heldUntil = Date.now() + heldMs;
  await writeFileAtomic(path, 'new', {
    temporarySuffix: '.tmp',
    confirm: () => fs.access(path),
    async replace() {
      await fs.unlink(path);
      throw new Error('half done');
    },
  }).catch(() => undefined);
  expect(await fs.readdir(dir)).toEqual(names);
  expect(String(await fs.readFile(join(dir, names[0]!)))).toBe('new');
});

test('nobody waits for the removal of a file that is no longer needed', async () => {
  heldUntil = Date.now() + 4000;
  await discardPath(path);
  expect(await fs.readdir(dir)).toEqual(['a.txt']);
  await expect.poll(() => fs.readdir(dir)).toEqual([]);
});
