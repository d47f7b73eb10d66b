import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createPlatform } from '../platform/create.ts';
import { findBrowser } from './find-browser.ts';
import { startBrowser } from './start-browser.ts';

async function start(args: string[] = []) {
  const dir = await mkdtemp(join(tmpdir(), 'browser-'));
  const platform = createPlatform({ dataDir: dir });
  const onCrash = vi.fn();
  const browser = startBrowser(platform, {
    program: findBrowser(platform, process.env),
    profileDir: join(dir, 'profile'),
    headless: true,
    args: [...args, 'about:blank'],
    onCrash,
  });
  onTestFinished(async () => {
    await browser.end();
    await rm(dir, { recursive: true });
  });
  return { ...browser, dir, onCrash };
}

test('extensions stay off, even one that is in the profile', async () => {
  const { dir, pipe } = await start(['--enable-unsafe-extension-debugging']);
  const extension = join(dir, 'extension');
  await mkdir(extension);
  await writeFile(join(extension, 'manifest.json'), '{"manifest_version":3,"name":"Reader","version":"1"}');
  const { id } = await pipe.browser.send('Extensions.loadUnpacked', { path: extension });
  const { targetId } = await pipe.browser.send('Target.createTarget', { url: 'about:blank' });
  const { sessionId } = await pipe.browser.send('Target.attachToTarget', { targetId, flatten: true });
  const url = `chrome-extension://${id}/manifest.json`;
  expect((await pipe.page(sessionId).send('Page.navigate', { url })).errorText).toBe('net::ERR_BLOCKED_BY_CLIENT');
});

test.skipIf(process.platform === 'win32').each([
  ['a kill', true, 'SIGKILL'],
  ['the end of the session', false, 'SIGTERM'],
  ['a close', false, undefined],
] as const)('whether %s is a crash: %s', async (_, isCrash, signal) => {
  const { pipe, pid, end, crashed, onCrash } = await start();
  await pipe.browser.send('Browser.getVersion');
  if (signal) process.kill(pid!, signal);
  else void end();
  expect(await crashed).toBe(isCrash);
  // The window does so when it sees the pipe closed.
  await end();
  expect(onCrash).toHaveBeenCalledTimes(isCrash ? 1 : 0);
});
