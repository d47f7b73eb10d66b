import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { type Server, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { type Browser, type Page, chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { type BridgeHandlers, IPC, type ZarnApi } from '#shared/bridge/contract';
import { ZarnError } from '#shared/lib/errors';
import type { BrowserProxy } from './browser/start-browser.ts';
import { type Shell, type ShellOptions, claimInstance, createPlatform, openShell } from './index.ts';

// Each test starts at least one browser.
vi.setConfig({ testTimeout: 180_000 });

declare const zarn: ZarnApi;
declare const seenAtStart: string;

const PAGE = `<!doctype html>
<title>PelvoDevu</title>
<a id="link" href="https://example.com/read" target="_blank">read</a>
<script src="/start.js"></script>`;

let dataDir: string;
const opened: string[] = [];
const log = { warn: vi.fn() };

const handlers = {
  chat: {
    listConversations: () => ({ conversations: 'x'.repeat(20_000_000) }),
    getMessages: (...args: unknown[]) => args.map((arg) => typeof arg),
    abort: () => {
      throw new ZarnError('没有正在运行的任务', 'NOT_RUNNING');
    },
  },
  app: { openExternal: (url: string) => void opened.push(url) },
} as unknown as BridgeHandlers;

async function start(
  options: Partial<ShellOptions> = {},
): Promise<{ shell: Shell; browser: Browser; page: Page; stop(): Promise<void> }> {
  const platform = { ...createPlatform({ dataDir }), openExternal: async (url: string) => void opened.push(url) };
  const profileDir = join(dataDir, 'window');
  const portFile = join(profileDir, 'DevToolsActivePort');
  await rm(portFile, { force: true });
  const instance = await claimInstance(platform, dataDir);
  if (!instance) throw new Error('the data directory is in use');
  let shell: Shell | undefined;
  let stopped: Promise<void> | undefined;
  const stop = () =>
    (stopped ??= (async () => {
      await shell?.dispose();
      await instance.dispose();
    })());
  // A test that fails must not keep the data directory from the next one.
  onTestFinished(stop);
  shell = await openShell({
    platform,
    instance,
    log,
    pageDir: dataDir,
    pageScript: join(dataDir, 'zarn.js'),
    profileDir,
    headless: true,
    debugPort: 0,
    embedded: {
      profileDir: join(dataDir, 'embedded'),
      store: { read: async () => undefined, write: async () => {}, clear: async () => {} },
    },
    onCrash: () => undefined,
    ...options,
  });
  shell.serve(handlers, (_channel, run) => run());
  await shell.window.getPlacement();
  const [port] = await vi.waitFor(async () => (await readFile(portFile, 'utf8')).split('\n'));
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = browser.contexts()[0]!.pages()[0]!;
  await page.waitForFunction(() => 'seenAtStart' in window);
  return { shell, browser, page, stop };
}

beforeAll(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'window-'));
  await writeFile(join(dataDir, 'index.html'), PAGE);
  await writeFile(join(dataDir, 'start.js'), 'window.seenAtStart = typeof zarn');
  await build({
    entryPoints: [join(import.meta.dirname, 'page/main.ts')],
    outfile: join(dataDir, 'zarn.js'),
    bundle: true,
    format: 'iife',
  });
});

afterAll(() => rm(dataDir, { recursive: true, force: true }));

const profileProcesses = async () => {
  const browsers = await createPlatform({ dataDir }).listProcesses('chromium', 'chrome', 'msedge');
  return browsers.filter(({ cmd }) => cmd.includes(dataDir));
};

test('the page calls the core and receives pushes, also after a reload', async () => {
  const { shell, page, stop } = await start();
  expect(await page.evaluate(() => seenAtStart)).toBe('object');

  const types = await page.evaluate(() => zarn.chat.getMessages('a', undefined, undefined));
  expect(types).toEqual(['string', 'undefined', 'undefined']);
  expect(await page.evaluate(async () => (await zarn.chat.listConversations()).conversations.length)).toBe(20_000_000);
  const failure = await page.evaluate(() => zarn.chat.abort('a').catch((error: Error) => error.message));
  expect(failure).toBe('ZARN_ERR::{"message":"没有正在运行的任务","code":"NOT_RUNNING"}');

  await page.reload();
  const received = page.evaluate(() => new Promise((resolve) => zarn.window.onMaximizeChanged(resolve)));
  await page.evaluate(() => zarn.chat.getMessages('a'));
  shell.broadcast(IPC.window.maximizeChanged, true);
  expect(await received).toBe(true);
  await stop();
});

test.runIf(process.platform === 'linux')('the window opens if the computer was renamed after a crash', async () => {
  const profileDir = join(dataDir, 'window');
  await mkdir(profileDir, { recursive: true });
  await symlink(`${hostname()}-2-4321`, join(profileDir, 'SingletonLock'));
  const { page, stop } = await start();
  expect(await page.title()).toBe('PelvoDevu');
  await stop();
});

test('no other page gets the bridge', async () => {
  const { shell, page, stop } = await start();
  const frame = await page.evaluate(async () => {
    const element = document.createElement('iframe');
    element.srcdoc = '<p>made by an agent</p>';
    document.body.append(element);
    await new Promise((resolve) => element.addEventListener('load', resolve));
    return typeof (element.contentWindow as unknown as { zarn?: unknown }).zarn;
  });
  expect(frame).toBe('undefined');

  const callback = 'http://127.0.0.1:28123/tried';
  const intruder = `<script>
    const report = (socket) => { location.href = '${callback}?zarn=' + typeof window.zarn + '&socket=' + socket; };
    const socket = new WebSocket('ws://pelvodevu.localhost/bridge');
    socket.onopen = () => report('open');
    socket.onerror = () => report('refused');
  </script>`;
  const file = join(dataDir, 'intruder.html');
  await writeFile(file, intruder);
  const site = await serve(intruder);
  for (const url of [site.url, pathToFileURL(file).href]) {
    expect(await shell.showSignIn(url, callback, new AbortController().signal)).toBe(
      `${callback}?zarn=undefined&socket=refused`,
    );
  }
  site.close();
  await stop();
});

test('the window stays on its page and opens web links externally', async () => {
  const { browser, page, stop } = await start();
  opened.length = 0;
  await page.click('#link');
  await page.evaluate(() => void window.open('https://example.com/popup'));
  await page.evaluate(() => void location.assign('https://example.com/away'));
  await vi.waitFor(() => {
    expect(opened).toEqual(['https://example.com/read', 'https://example.com/popup', 'https://example.com/away']);
    expect(browser.contexts()[0]!.pages()).toEqual([page]);
  });
  expect(page.url()).toBe('http://pelvodevu.localhost/');

  const hasLeft = page.waitForEvent('framenavigated', (frame) => frame.url() === 'about:blank');
  await page.evaluate(() => void location.assign('about:blank'));
  await hasLeft;
  await page.waitForURL('http://pelvodevu.localhost/');
  await stop();
});

test('sign-in resolves with the callback URL, or null when the popup is closed', async () => {
  const { shell, browser, stop } = await start();
  const callback = 'http://localhost:28123/callback';
  const reached = 'http://127.0.0.1:28123/callback?code=1&state=2';
  const redirect = createServer((_request, response) => {
    response.writeHead(302, { Location: reached }).end();
  });
  const site = await listen(redirect);
  const never = new AbortController().signal;
  expect(await shell.showSignIn(site.url, callback, never)).toBe(reached);
  site.close();

  const form = await serve('<h1>Sign in</h1>');
  const closedByUser = shell.showSignIn(form.url, callback, never);
  const popup = await vi.waitFor(() => {
    const found = browser
      .contexts()[0]!
      .pages()
      .find((page) => page.url().startsWith(form.url));
    if (!found) throw new Error('no popup yet');
    return found;
  });
  await popup.close();
  expect(await closedByUser).toBeNull();

  expect(await shell.showSignIn(form.url, callback, AbortSignal.timeout(100))).toBeNull();
  form.close();
  await stop();
});

test("once a user has signed out, the sign-in pages don't know them", async () => {
  const callback = 'http://127.0.0.1:28123/callback';
  const site = await serve(`<script>
    const known = [document.cookie, localStorage.user ?? ''].join();
    document.cookie = 'user=a; Max-Age=9999';
    localStorage.user = 'a';
    location.href = '${callback}?' + known;
  </script>`);
  const signIn = async ({ showSignIn }: Shell) =>
    (await showSignIn(site.url, callback, new AbortController().signal))?.replace(/.*\?/, '');
  const [STRANGER, KNOWN] = [',', 'user=a,a'];

  let browserProxy: BrowserProxy | undefined;
  const proxy = { browserProxy: () => browserProxy, readManualProxyAuth: async () => undefined };
  const first = await start({ proxy, outlivesWindow: async () => true });
  await first.page.evaluate(() => {
    localStorage.setItem('draft', '未发送的内容');
    document.cookie = 'visitor=1; Max-Age=9999';
  });
  expect([await signIn(first.shell), await signIn(first.shell)]).toEqual([STRANGER, KNOWN]);
  await first.shell.forgetSignIns();
  expect(await signIn(first.shell)).toBe(STRANGER);

  // With another proxy, the pages have a browser context of their own.
  browserProxy = { server: 'direct://', bypassed: [] };
  expect(await signIn(first.shell)).toBe(STRANGER);
  await first.shell.forgetSignIns();
  expect(await signIn(first.shell)).toBe(STRANGER);
  browserProxy = undefined;
  expect(await signIn(first.shell)).toBe(STRANGER);

  await first.shell.window.close();
  await vi.waitFor(() => expect(first.shell.windowPid).toBeUndefined());
  await first.shell.forgetSignIns();
  await first.shell.show();
  await vi.waitFor(() => expect(first.shell.windowPid).toBeDefined());
  expect(await signIn(first.shell)).toBe(STRANGER);
  await first.stop();

  const second = await start();
  expect(await signIn(second.shell)).toBe(KNOWN);
  await second.shell.forgetSignIns();
  expect(await signIn(second.shell)).toBe(STRANGER);
  const own = await second.page.evaluate(() => [localStorage.getItem('draft'), document.cookie]);
  expect(own).toEqual(['未发送的内容', 'visitor=1']);
  site.close();
  await second.stop();
});

test('closing the window stops the browser, and page storage survives a restart', async () => {
  const first = await start();
  await first.page.evaluate(() => localStorage.setItem('draft', '未发送的内容'));
  await first.shell.window.setBounds({ x: 30, y: 40, width: 900, height: 700 });
  expect(await first.shell.window.setState('maximized')).toBe('maximized');
  expect(await first.shell.window.setState('normal')).toBe('normal');
  expect((await first.shell.window.getPlacement()).bounds).toEqual({ x: 30, y: 40, width: 900, height: 700 });
  await first.shell.window.close();
  await first.shell.closed;
  await first.stop();
  expect(await profileProcesses()).toEqual([]);

  const second = await start();
  expect(await second.page.evaluate(() => localStorage.getItem('draft'))).toBe('未发送的内容');
  await second.stop();
});

test('a killed core leaves no browser running and releases the data directory', async () => {
  const program = join(dataDir, 'core.mjs');
  await build({
    stdin: {
      contents: `import { claimInstance, createPlatform, openShell } from './index.ts';
        const dataDir = ${JSON.stringify(dataDir)};
        const platform = createPlatform({ dataDir });
        const shell = await openShell({
          platform, log: console, instance: await claimInstance(platform, dataDir), headless: true,
          pageDir: dataDir, pageScript: dataDir + '/zarn.js', profileDir: dataDir + '/window',
          embedded: { profileDir: dataDir + '/embedded', store: {} },
        });
        await shell.window.getPlacement();
        console.log('open');`,
      resolveDir: import.meta.dirname,
    },
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
    // Loaded only on Windows.
    external: ['koffi'],
    banner: { js: "import { createRequire as from } from 'node:module'; const require = from(import.meta.url);" },
  });
  const core = spawn(process.execPath, [program], { stdio: ['ignore', 'pipe', 'inherit'] });
  await once(core.stdout, 'data');
  expect(await profileProcesses()).not.toEqual([]);
  core.kill('SIGKILL');
  await vi.waitFor(async () => expect(await profileProcesses()).toEqual([]));

  const next = await claimInstance(createPlatform({ dataDir }), dataDir);
  expect(next).toBeDefined();
  await next?.dispose();
});

function serve(html: string) {
  return listen(createServer((_request, response) => response.setHeader('Content-Type', 'text/html').end(html)));
}

async function listen(server: Server) {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, close: () => void server.close() };
}
