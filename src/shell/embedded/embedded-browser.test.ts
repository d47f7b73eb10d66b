/*
 * Runs real pages in one headless browser against a local HTTP server and checks what reaches the
 * outside. The server wraps a script from `PAGES` in HTML for each path, `visit` opens the page
 * through a ticket and a fake socket, and the tests then compare the events, frames and stored
 * data that come back. A page reports by calling `post`, which arrives as a `message` event. The
 * browser, the server, the list of requested paths and the in-memory store are shared by all
 * tests, so what one test leaves there is visible to those after it.
 */
import { EventEmitter, once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdtemp, readFile, readdir, rm } from 'node:fs/promises';
import { type Server, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { WebSocket } from 'ws';
import type { EmbeddedCommand, EmbeddedEvent } from '#shared/desktop/embedded';
import { delay } from '#shared/lib/async';
import { findBrowser } from '../browser/find-browser.ts';
import { createPlatform } from '../platform/create.ts';
import { EmbeddedBrowser } from './embedded-browser.ts';
import type { EmbeddedPartition, PartitionData } from './partition.ts';

/** Hosts of one company, the first of which shows a page of the second. */
const [PORTAL, OFFICE] = ['portal.company.localhost', 'office.company.localhost'];

/** The script of each test page, by path. */
const PAGES: Record<string, string> = {
  '/text': "document.write('<h1>举报</h1>')",
  '/heavy': `document.write('<title>' + '长'.repeat(1e6) + '</title><link rel=icon href="data:image/png,' + 'x'.repeat(1e6) + '">');`,
  '/restless': 'setInterval(() => (document.title = performance.now())); setTimeout(() => post("done"), 1000)',
  '/moving':
    '(function draw() { document.documentElement.innerText = Date.now(); if (!window.still) requestAnimationFrame(draw); })()',
  '/globals': 'post(Object.keys(window).filter((name) => /zarn|^report$/i.test(name)).join())',
  '/pickers': 'post(Object.getOwnPropertyNames(window).filter((name) => /^show.*Picker$/.test(name)).join())',
  '/browser': 'post(navigator.userAgent)',
  '/leave': "location.href = 'https://elsewhere.example/page?a=1'; setTimeout(() => post('still here'), 300)",
  '/window':
    "document.write('<h1>打开</h1>'); onclick = () => { open('/visited'); setTimeout(() => post('still here')); }",
  '/download': "location.href = '/file'; setTimeout(() => post('still here'), 300)",
  '/paper': "location.href = '/pdf'; setTimeout(() => post('still here'), 1000)",
  '/alert': "onclick = () => { alert('请填写姓名'); post('went on'); }",
  '/pressed': "onmousedown = () => post('pressed')",
  '/confirm': "post(confirm('删除？') ? '删除了' : '留下了')",
  '/name': "document.write('<input value=甲 autofocus>'); onkeydown = () => document.querySelector('input').select()",
  '/dialogs': `document.write('<h1>登录</h1>');
    const ask = async (open) => open();
    onclick = () => {
      onclick = (event) => post(String(event.clientX));
      Promise.allSettled([
        ask(() => navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16) } })),
        ask(() => navigator.credentials.get({ digital: { requests: [{ protocol: 'openid4vp', data: {} }] } })),
        ask(() => navigator.mediaDevices.getDisplayMedia()),
        ask(() => document.body.requestPointerLock()),
      ]).then((results) => post(results.map(({ status }) => status).join()));
    };`,
  '/hang': "post('stuck'); for (;;);",
  '/alerts': "post('stuck'); for (;;) alert('又一个');",
  '/write': `localStorage.setItem('draft', '草稿'); document.cookie = 'who=me';
    // Reading all of the cache, which is listed first, takes seconds.
    const cache = indexedDB.open('_cache');
    cache.onupgradeneeded = () => {
      const files = cache.result.createObjectStore('files');
      files.put('x'.repeat(6e6), 0);
      const dates = Array(2e4).fill().map(() => new Date(0));
      for (let key = 1; key <= 300; key++) files.put(dates, key);
    };
    cache.onsuccess = () => {
      const opening = indexedDB.open('accounts', 2);
      opening.onupgradeneeded = () => opening.result.createObjectStore('users').put({ since: new Date(0), tags: ['甲'] }, 7);
      opening.onsuccess = () => post('written');
    };`,
  '/portal': `document.write('<iframe src="http://${OFFICE}:' + location.port + '/sign-in"></iframe>')`,
  '/sign-in': "localStorage.setItem('seen', localStorage.getItem('token')); localStorage.setItem('token', '甲')",
  '/read': `indexedDB.open('accounts').onsuccess = ({ target: { result: database } }) => {
      const report = (user) => post([localStorage.getItem('draft'), document.cookie, user?.since.getTime(), user?.tags].join());
      if (database.version === 1) report();
      else database.transaction('users').objectStore('users').get(7).onsuccess = ({ target }) => report(target.result);
    };`,
};

let dir: string;
let site: Server;
let origin: string;
let browser: EmbeddedBrowser;
/**
 * Collects the paths requested in all tests. An entry that a later test must not find, such as
 * `/visited`, may therefore not be requested by an earlier one either.
 */
const visited: string[] = [];
const openExternal = vi.fn();
/**
 * Stands in for the disk. A test can read what a partition has saved, or put data in before the
 * partition is first opened.
 */
const saved = new Map<string, PartitionData>();

beforeAll(async () => {
  // Pages' databases wait for the disk, which can take minutes while other programs write.
  const memory = '/dev/shm';
  dir = await mkdtemp(join(existsSync(memory) ? memory : tmpdir(), 'embedded-'));
  site = createServer((request, response) => {
    visited.push(request.url!);
    // Dropping the connection without a reply is what makes the browser report
    // `ERR_EMPTY_RESPONSE`.
    if (request.url === '/broken') return void response.destroy();
    if (request.url === '/file') return void response.setHeader('Content-Disposition', 'attachment').end('x');
    if (request.url === '/pdf') return void response.setHeader('Content-Type', 'application/pdf').end('%PDF-1.4');
    // A path without an entry, such as `/visited`, still gets a valid page with an empty script.
    // The charset is needed because the scripts contain Chinese text that the tests compare.
    response.setHeader('Content-Type', 'text/html; charset=utf-8').end(`<script>${PAGES[request.url!] ?? ''}</script>`);
  });
  // Port 0 lets the system choose a free port, so `origin` can only be put together after the
  // server listens.
  site.listen(0, '127.0.0.1');
  await once(site, 'listening');
  origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  const platform = createPlatform({ dataDir: dir });
  browser = new EmbeddedBrowser({
    platform,
    program: findBrowser(platform, process.env),
    profileDir: join(dir, 'profile'),
    store: {
      read: async (partition) => saved.get(partition),
      // The copy keeps a saved state as it was, even if the browser goes on changing the object it
      // passed.
      write: async (partition, data) => void saved.set(partition, structuredClone(data)),
      clear: async () => saved.clear(),
    },
    log: { warn: vi.fn() },
    // A view of 300 by 200 must therefore give frames of 600 by 400 pixels.
    scaleFactor: async () => 2,
    onCrash: vi.fn(),
    openExternal,
  });
});

// The order matters: disposing saves the open partitions and ends the browser, whose profile lies
// in `dir`, so the directory can be removed only after that. Connections that the browser kept
// alive would otherwise hold the server open.
afterAll(async () => {
  await browser.dispose();
  site.closeAllConnections();
  site.close();
  await rm(dir, { recursive: true, force: true });
});

/** Opens the page in a partition restricted to the test site, and acts as the renderer. */
async function visit(path: string, name = 'test') {
  const partition: EmbeddedPartition = {
    name,
    // The prefix for the portal ends at the colon because the port is known only at run time.
    // `OFFICE` is not in the list, as it appears only in a frame of the portal's page.
    allows: (url) => [origin, `http://${PORTAL}:`].some((place) => url.startsWith(place)),
    script: async () => "window.post = (text) => sendToHost('test', text);",
    onEvent: () => undefined,
  };
  // Has just what `EmbeddedBrowser` uses of a socket. `readyState` stays equal to `OPEN` even
  // after `close`, so events may still be added to `events` once the test has closed its page.
  const socket = Object.assign(new EventEmitter(), { OPEN: 1, readyState: 1, close() {}, send });
  const events: EmbeddedEvent[] = [];
  const frames: Buffer[] = [];
  // Text is an event as JSON, and a buffer is a frame. Each frame is confirmed at once with
  // `drawn`, as by a renderer that draws without delay.
  function send(data: string | Buffer) {
    if (typeof data === 'string') return void events.push(JSON.parse(data) as EmbeddedEvent);
    frames.push(data);
    command({ type: 'drawn' });
  }
  const command = (each: EmbeddedCommand) => void socket.emit('message', JSON.stringify(each));
  function click(x: number): void {
    const at = { x, y: 30, button: 'left', buttons: 1, clickCount: 1, modifiers: 0, deltaX: 0, deltaY: 0 } as const;
    command({ type: 'mouse', action: 'mousePressed', ...at });
    command({ type: 'mouse', action: 'mouseReleased', ...at });
  }
  // Finds the first event of the type, including one that arrived before the call. Waiting twice
  // for the same type gives the same event again, so a test that expects a second message has to
  // search `events` itself.
  const event = <T extends EmbeddedEvent['type']>(type: T) =>
    vi.waitUntil(() => events.find((each) => each.type === type) as EmbeddedEvent & { type: T }, { timeout: 45_000 });

  // The handler adds its listeners before it first waits, so the two commands below are not lost
  // although the page isn't open yet. They wait inside the `message` listener until it is, and the
  // view is handed over before the navigation.
  browser.takeTicket(await browser.open(partition))!(socket as unknown as WebSocket);
  command({ type: 'view', width: 300, height: 200, colorScheme: 'light' });
  command({ type: 'navigate', url: origin + path });
  return {
    event,
    events,
    command,
    click,
    frames,
    copied: () => events.flatMap((each) => (each.type === 'copied' ? [each.text] : [])),
    message: async () => (await event('message')).text,
    // Only starts the closing. The site's data is captured and saved afterwards, and nothing here
    // waits for it.
    close: () => socket.emit('close'),
  };
}

test.each(['/globals', '/pickers'])(
  'a page has no application globals and no file pickers that would fail: %s',
  async (path) => {
    const page = await visit(path);
    expect(await page.message()).toBe('');
    page.close();
  },
);

test('blocks external navigation, popups and downloads', async () => {
  // The page posts 300 ms after it tried to leave. Had the navigation succeeded, the timer would
  // have gone with the page and no message would come.
  expect(await (await visit('/leave')).message()).toBe('still here');
  expect(openExternal).toHaveBeenCalledWith('https://elsewhere.example/page?a=1');

  const opener = await visit('/window');
  // A click before the page has loaded would find no `onclick`.
  await opener.event('finish');
  opener.click(20);
  expect(await opener.message()).toBe('still here');
  expect(await (await visit('/download')).message()).toBe('still here');
  const paper = await visit('/paper');
  await paper.event('download');
  expect(await paper.message()).toBe('still here');
  expect(visited).not.toContain('/visited');
  expect(await readdir(dir)).toEqual(['profile']);
});

test("a page can't flood the window with its title and icon", async () => {
  const page = await visit('/heavy');
  // The page's title has a million characters and its icon is a data URL just as long. The first
  // 1000 characters of the title remain, and the icon is dropped.
  expect(await page.event('meta')).toEqual({ type: 'meta', title: '长'.repeat(1000), icons: [] });
  page.close();

  const restless = await visit('/restless');
  await restless.message();
  // The page changes its title at every tick of an interval without delay for a second, which is
  // far more than 20 changes.
  expect(restless.events.filter(({ type }) => type === 'meta').length).toBeLessThan(20);
  restless.close();
});

test('does not reveal headless mode in the user agent', async () => {
  const page = await visit('/browser');
  // The space matters: a headless browser calls itself `HeadlessChrome/`, where no space precedes
  // `Chrome`.
  expect(await page.message()).toMatch(/ Chrome\/\d+/);
  page.close();
});

test('a confirm dialog waits for the response', async () => {
  const page = await visit('/confirm');
  expect(await page.event('dialog')).toMatchObject({ kind: 'confirm', message: '删除？' });
  page.command({ type: 'answerDialog', isAccepted: true });
  expect(await page.message()).toBe('删除了');
  page.close();
});

test('a page that asks for a passkey, the screen or the pointer is refused, and goes on taking clicks', async () => {
  const page = await visit('/dialogs');
  await page.event('finish');
  page.click(20);
  expect(await page.message()).toBe('rejected,rejected,rejected,rejected');
  // The first click replaced the handler with one that posts the click's x position, so this one
  // must come back as 120.
  page.click(120);
  await vi.waitFor(() => expect(page.events).toContainEqual({ type: 'message', channel: 'test', text: '120' }));
  page.close();
});

test.each(['/hang', '/alerts'])('a page that is stuck in %s can load another one', async (path) => {
  const page = await visit(path, path);
  // The page posts before it enters its loop, so from here on its script never yields.
  await page.message();
  const guest = browser.pageById((await page.event('attached')).pageId)!;
  await guest.load(`${origin}/text`);
  expect(await guest.evaluate('document.body.innerText')).toBe('举报');
  page.close();
});

test('a page that has failed can be left while the browser tries it again', async () => {
  // The browser does so after a second.
  const moments = Array.from({ length: 16 }, (_, index) => 900 + index * 12);
  // The delays run from 900 to 1080 ms in steps of 12, so the new loads fall closely around the
  // browser's own retry.
  const loads = moments.map(async (moment) => {
    const page = await visit('/text');
    const guest = browser.pageById((await page.event('attached')).pageId)!;
    await page.event('finish');
    await expect(guest.load(`${origin}/broken`)).rejects.toThrow('ERR_EMPTY_RESPONSE');
    await delay(moment);
    await guest.load(`${origin}/text`);
    page.close();
  });
  await Promise.all(loads);
});

test('an alert that the agent has caused closes if the agent wants to go on', async () => {
  const page = await visit('/alert');
  await page.event('finish');
  const guest = browser.pageById((await page.event('attached')).pageId)!;
  const at = { x: 20, y: 30, button: 'left', clickCount: 1 } as const;
  // The browser confirms the click only when the alert closes.
  const clicking = guest.takeTurn(async () => {
    await guest.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...at });
    await guest.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at });
  });
  await page.event('dialog');
  // Does nothing unless an alert is open, hence the wait for the `dialog` event. The alert then
  // stays for `READ_ALERT_MS`, and the call returns when it has closed.
  await guest.passAlert();
  await clicking;
  expect(await page.message()).toBe('went on');
  expect(guest.takePassedAlerts()).toEqual(['请填写姓名']);
  page.close();
});

test('an action that is stopped while it waits for the user is not carried out', async () => {
  const page = await visit('/pressed');
  await page.event('finish');
  const guest = browser.pageById((await page.event('attached')).pageId)!;
  const held = { x: 20, y: 30, button: 'left', buttons: 1, clickCount: 1, modifiers: 0, deltaX: 0, deltaY: 0 } as const;
  page.command({ type: 'mouse', action: 'mousePressed', ...held });
  // The button is pressed and not released. The message proves that the press has arrived, so the
  // agent's turn has to wait for the user.
  await page.message();
  const [task, act] = [new AbortController(), vi.fn()];
  const acting = guest.takeTurn(act, task.signal);
  task.abort();
  await expect(acting).rejects.toThrow('aborted');
  expect(act).not.toHaveBeenCalled();
  page.close();
});

test('each copy is reported once', async () => {
  const page = await visit('/name');
  await page.event('finish');
  const key = {
    ...({ type: 'key', key: 'c', code: 'KeyC', text: '' } as const),
    keyCode: 67,
    modifiers: 2,
    location: 0,
    isRepeated: false,
  };
  for (let copies = 1; copies <= 5; copies += 1) {
    page.command({ ...key, action: 'keyDown' });
    page.command({ ...key, action: 'keyUp' });
    // The first copy starts a process for the browser's clipboard.
    await vi.waitUntil(() => page.copied().length >= copies, { timeout: 45_000 });
    // Leaves time for a second report of the same copy, which would make the list below longer
    // than five.
    await delay(20);
  }
  expect(page.copied()).toEqual(Array.from({ length: 5 }, () => '甲'));
  page.close();
});

test('frames use the screen scale factor and follow the view size', async () => {
  const page = await visit('/text');
  // A PNG holds its width at byte 16 and its height at byte 20, so this reads the size from the
  // newest frame itself.
  const isShown = (width: number, height: number) =>
    vi.waitFor(() =>
      expect([16, 20].map((offset) => page.frames.at(-1)?.readUInt32BE(offset))).toEqual([width, height]),
    );
  await isShown(600, 400);
  await page.event('finish');
  // Wait until the page is static.
  await delay(1000);
  page.command({ type: 'view', width: 300, height: 150, colorScheme: 'light' });
  await isShown(600, 300);
  page.close();
});

test('a moving page sends cheap frames, and ends on a lossless one', async () => {
  const page = await visit('/moving');
  const guest = browser.pageById((await page.event('attached')).pageId)!;
  // The first two bytes tell the format: `ffd8` starts a JPEG and `8950` a PNG.
  const format = () => page.frames.at(-1)?.toString('hex', 0, 2);
  await expect.poll(format).toBe('ffd8');
  await guest.evaluate('window.still = true');
  await expect.poll(format).toBe('8950');
  page.close();
});

test('site data persists per partition until it is cleared', { timeout: 240_000 }, async () => {
  const readStored = async (partition: string) => {
    const next = await visit('/read', partition);
    const text = await next.message();
    next.close();
    return text;
  };
  // The expected text also shows that types survive: the date is packed as kind `date` with
  // content 0, and `getTime` works on it again after the restore.
  const writeAndRead = async () => {
    const page = await visit('/write', 'kept');
    await page.message();
    page.close();
    return readStored('kept');
  };
  // A busy computer may not read the databases in the short time that a closing page has for them.
  await expect.poll(writeAndRead, { timeout: 180_000 }).toBe('草稿,who=me,0,甲');
  // `join` writes null and undefined as nothing, so four missing values leave three commas.
  expect(await readStored('other')).toBe(',,,');
  const databases = Object.values(saved.get('kept')!.databases!).flat();
  // `_cache` is missing because its first record alone has 6,000,000 characters, above the
  // `MAX_CONTENT` of 5,000,000, so reading it fails and only that database is left out.
  expect(databases.map(({ name }) => name)).toEqual(['accounts']);
  await browser.clearPartitions();
  expect(await readStored('kept')).toBe(',,,');
});

test('what a frame of another host of the company stores persists, too', async () => {
  const { port } = new URL(origin);
  const office = `http://${OFFICE}:${port}`;
  const signIn = async (name: string, seen: string) => {
    const page = await visit('/text', name);
    page.command({ type: 'navigate', url: `http://${PORTAL}:${port}/portal` });
    // The page is still open here, so the data must be saved before any closing. The frame copies
    // its old token to `seen` before it sets a new one: without a token, `localStorage` turns null
    // into the text `null`, and with a restored one `seen` is that token.
    await expect.poll(() => saved.get(name)?.origins[office]).toEqual({ seen, token: '甲' });
    page.close();
  };
  await signIn('framed', 'null');
  // As after a restart.
  saved.set('later', { ...saved.get('framed')!, origins: { [office]: { token: '甲' } } });
  await signIn('later', '甲');
});

test.runIf(process.platform === 'linux')('a browser that is stuck is ended when its page closes', async () => {
  const page = await visit('/text', 'stuck');
  await page.event('finish');
  const children = await readFile(`/proc/self/task/${process.pid}/children`, 'utf8');
  // Process 0 would mean the test run itself.
  for (const pid of children.match(/\d+/g)!) process.kill(Number(pid), 'SIGSTOP');
  // The stopped browser can't reply to the capture of its data. After `CLOSE_TIMEOUT_MS` it is
  // ended, which fails the waiting calls, and the next visit gets a new browser.
  page.close();
  const next = await visit('/text', 'stuck');
  await next.event('finish');
  next.close();
});
