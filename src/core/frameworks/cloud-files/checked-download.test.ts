/*
 * Checks with real files in a temporary folder that a failed download becomes a success only for
 * the request that wrote the file, and that injected faults are counted per URL.
 */
import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { DownloadCloudFile } from '#core/drive';
import { checkedDownload, cloudFileFault } from './checked-download.ts';

const silent = () => undefined;
const log = { info: silent, warn: silent, error: silent, writeAudit: silent };

test('a failed download counts only if it wrote the file itself', async () => {
  const destDir = await mkdtemp(join(tmpdir(), 'downloads-'));
  onTestFinished(() => rm(destDir, { recursive: true }));
  const written = join(destDir, 'a (1).txt');
  const failing: DownloadCloudFile = async ({ url }) => {
    if (url === 'writes') {
      await writeFile(written, 'new');
      // A file's time can lag behind the clock by a few milliseconds.
      await utimes(written, new Date(), new Date(Date.now() + 1000));
    }
    return { ok: false, error: '失败' };
  };
  const download = checkedDownload(failing, log);
  // Both requests share a folder and a name, so the second waits for the first and then excludes
  // the copy it finds there. The time alone would not rule that copy out.
  const results = await Promise.all(['writes', 'other'].map((url) => download({ url, destDir, fileName: 'a.txt' })));
  expect(results).toEqual([
    { ok: true, path: written },
    { ok: false, error: '失败' },
  ]);
});

test('the fault "fail2" lets the third download of a URL through', () => {
  const fault = cloudFileFault('fail2')!;
  // `a` counts 1, 2 and then 3, which exceeds the total of 2; `b` has its own count.
  expect(['a', 'a', 'b', 'a'].map((url) => fault(url)?.ok)).toEqual([false, false, false, undefined]);
});
