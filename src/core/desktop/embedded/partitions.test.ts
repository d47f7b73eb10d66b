import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { sweepLegacyBrowserTabPartitions } from './legacy-partitions.ts';
import { resolvePreviewWindowOpenRequest } from './preview-partition.ts';

test.each([
  ['https://b.test/', 'https://a.test/', 'navigate'],
  ['blob:https://a.test/1', 'https://a.test/', 'navigate'],
  ['about:blank', 'https://a.test/', 'follow-popup'],
  ['file:///b.html', 'file:///a.html', 'navigate'],
  ['file:///etc/passwd', 'https://a.test/', 'deny'],
  ['javascript:alert(1)', 'https://a.test/', 'deny'],
])('a window for %s from %s: %s', (url, opener, kind) => {
  expect(resolvePreviewWindowOpenRequest(url, opener).kind).toBe(kind);
});

test("the sweep deletes only tabs' partitions", async () => {
  const folder = await mkdtemp(join(tmpdir(), 'partitions-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const kept = ['zarn-preview-browser', 'zarn-preview-browser-1234567890123456'];
  for (const name of [...kept, 'zarn-preview-browser-1798305762365-k3x0']) await mkdir(join(folder, name));
  expect(await sweepLegacyBrowserTabPartitions(folder)).toEqual({ removed: 1, failed: 0 });
  expect(await readdir(folder)).toEqual(kept);
  expect(await sweepLegacyBrowserTabPartitions(join(folder, 'none'))).toEqual({ removed: 0, failed: 0 });
});
