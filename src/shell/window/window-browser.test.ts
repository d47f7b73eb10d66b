import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { findBrowser } from '../browser/find-browser.ts';
import { PAGE_URL } from '../page-origin.ts';
import { createPlatform } from '../platform/create.ts';
import { startWindowBrowser } from './window-browser.ts';

let dir: string;
beforeEach(async ({ skip }) => {
  skip(process.platform !== 'linux', 'needs sh');
  dir = await mkdtemp(join(tmpdir(), 'window-browser-'));
});

/** Runs the shell commands before the browser, which they may replace. Further ones are tried after it. */
async function startAfter(commands: string, others: string[] = []) {
  const platform = createPlatform({ dataDir: dir });
  const program = join(dir, 'browser');
  await writeFile(program, `#!/bin/sh\n${commands}\nexec "${findBrowser(platform, process.env)}" "$@"\n`);
  await chmod(program, 0o755);
  const programs = [program, ...others];
  const ignore = () => undefined;
  const browser = startWindowBrowser(
    platform,
    { programs, profileDir: join(dir, 'profile'), headless: true, args: [`--app=${PAGE_URL}`], onCrash: ignore },
    { script: '', openExternal: ignore, onCrash: ignore, onGone: ignore, onFragment: ignore, onCloseRefused: ignore },
  );
  onTestFinished(async () => {
    await browser.end();
    await rm(dir, { recursive: true });
  });
  return browser;
}

test('a window that another browser takes over and closes is opened again', async () => {
  const browser = await startAfter(`[ -e "${dir}/tried" ] || { touch "${dir}/tried"; exit 0; }`);
  await browser.opened;
  expect(await browser.main).toBe(await browser.pages.main);
});

test('a browser that may not be controlled is soon closed, and the message names the policy', async () => {
  const browser = await startAfter('echo "DevTools remote debugging is disallowed by the system admin." >&2; sleep 60');
  await expect(Promise.race([browser.opened, browser.closed])).rejects.toThrow('RemoteDebuggingAllowed');
}, 10_000);

test('if a browser cannot open the window, the next one does', async () => {
  const working = findBrowser(createPlatform({ dataDir: dir }), process.env);
  const browser = await startAfter('echo "SingletonLock: Permission denied" >&2; exit 21', [working]);
  await browser.opened;
  expect(await browser.main).toBe(await browser.pages.main);
});
