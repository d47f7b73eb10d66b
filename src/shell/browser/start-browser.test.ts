import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createPlatform } from '../platform/create.ts';
import { findBrowser } from './find-browser.ts';
import { startBrowser } from './start-browser.ts';

test('extensions stay off, even one that is in the profile', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'browser-'));
  const extension = join(dir, 'extension');
  await mkdir(extension);
  await writeFile(join(extension, 'manifest.json'), '{"manifest_version":3,"name":"Reader","version":"1"}');
  const platform = createPlatform({ dataDir: dir });
  const { pipe, end } = startBrowser(platform, {
    program: findBrowser(platform, process.env),
    profileDir: join(dir, 'profile'),
    headless: true,
    args: ['--enable-unsafe-extension-debugging', 'about:blank'],
    onCrash: () => undefined,
  });
  onTestFinished(async () => {
    await end();
    await rm(dir, { recursive: true });
  });
  const { id } = await pipe.browser.send('Extensions.loadUnpacked', { path: extension });
  const { targetId } = await pipe.browser.send('Target.createTarget', { url: 'about:blank' });
  const { sessionId } = await pipe.browser.send('Target.attachToTarget', { targetId, flatten: true });
  const url = `chrome-extension://${id}/manifest.json`;
  expect((await pipe.page(sessionId).send('Page.navigate', { url })).errorText).toBe('net::ERR_BLOCKED_BY_CLIENT');
});
