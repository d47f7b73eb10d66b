/*
 * Drives an embedded browser with pages from disk and from small local HTTP servers, and checks
 * which of their requests get out. A test takes a browser from `openPage`, sets the agent's limits
 * if it needs them, and then opens addresses through `navigate`, as a command on the socket, or
 * through `page.load`. What comes back is read from two records: the events sent to the socket,
 * and `visited`, the paths that a server has seen. One server answers under several host names, so
 * a request to a forbidden host would still show up in `visited`. Limits must be set before the
 * page is opened that they are to hold for.
 */
import { EventEmitter, once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { WebSocket } from 'ws';
import type { EmbeddedCommand, EmbeddedEvent } from '#shared/desktop/embedded';
import { findBrowser } from '../browser/find-browser.ts';
import { createPlatform } from '../platform/create.ts';
import { EmbeddedBrowser } from './embedded-browser.ts';

/** Makes "::ffff:127.0.0.1" an address of another computer. */
vi.mock('node:os', async (original) => ({
  ...(await original<object>()),
  networkInterfaces: () => ({}),
}));

/**
 * Opens one browser with a profile of its own and connects a socket to its page. Commands go in as
 * "message" events of the socket, as JSON, and what the browser sends is parsed into `events`,
 * which grows for the whole test. So a wait for an event can also be met by an earlier one.
 */
async function openPage() {
  const dir = await mkdtemp(join(tmpdir(), 'network-files-'));
  const platform = createPlatform({ dataDir: dir });
  const browser = new EmbeddedBrowser({
    platform,
    program: findBrowser(platform, process.env),
    profileDir: join(dir, 'profile'),
    store: { read: async () => undefined, write: async () => {}, clear: async () => {} },
    log: { warn: vi.fn() },
    scaleFactor: async () => 1,
    onCrash: vi.fn(),
    openExternal: vi.fn(),
  });
  // The order matters: the profile lies in `dir`, so the browser has to end before the directory
  // is removed.
  onTestFinished(async () => {
    await browser.dispose();
    await rm(dir, { recursive: true, force: true });
  });
  const events: EmbeddedEvent[] = [];
  // Binary messages are dropped, as only text holds an event.
  const send = (data: string | Buffer) => typeof data === 'string' && events.push(JSON.parse(data) as EmbeddedEvent);
  const socket = Object.assign(new EventEmitter(), { OPEN: 1, readyState: 1, close() {}, send });
  const navigate = (url: string) => {
    const command: EmbeddedCommand = { type: 'navigate', url };
    socket.emit('message', JSON.stringify(command));
  };
  const browsing = { resolveWindowOpen: () => ({ kind: 'deny' as const }), domReadyScript: '' };
  const ticket = await browser.open({ name: 'test', allows: () => true, browsing });
  browser.takeTicket(ticket)!(socket as unknown as WebSocket);
  return { dir, browser, events, navigate };
}

/**
 * For `vi.waitFor` and `vi.waitUntil`, whose own default of one second is short for a browser that
 * has yet to start.
 */
const options = { timeout: 20_000 };

test('a page from disk loads local files, but nothing from a network share', async () => {
  const { dir, events, navigate } = await openPage();
  await writeFile(join(dir, 'frame.html'), '<title>local</title>');
  // The title becomes "loaded" only if the local frame loads, which shows that local files pass.
  // "%FF" is no valid UTF-8, so decoding that address throws, and it must be refused all the same.
  // The sandboxed frame first loads a local file and then turns to the share. It clears its
  // `onload` before that, or the handler would run again for the next load.
  const content = `<iframe src="frame.html" onload="document.title = 'loaded'"></iframe>
    <img src="file://host/picture.png"><img src="file://host/%FF.png"><iframe src="file://host/frame.html"></iframe>
    <iframe sandbox src="frame.html" onload="this.onload = null; this.src = 'file://host/later.html'"></iframe>`;
  await writeFile(join(dir, 'page.html'), content);

  const refused = () =>
    events.flatMap((event) => (event.type === 'fail' && event.errorDescription === 'AccessDenied' ? event.url : []));
  navigate(pathToFileURL(join(dir, 'page.html')).href);
  await vi.waitFor(() => expect(events).toContainEqual(expect.objectContaining({ title: 'loaded' })), options);
  // The comparison is exact, so each address must be refused once and nothing else at all. "%"
  // sorts before the letters, which puts "%FF.png" first.
  await vi.waitFor(
    () =>
      expect(refused().sort()).toEqual(
        ['%FF.png', 'frame.html', 'later.html', 'picture.png'].map((name) => `file://host/${name}`),
      ),
    options,
  );
  // So far only contents of a page were refused. This is the page itself.
  navigate('file://host/page.html');
  await vi.waitFor(() => expect(refused()).toContain('file://host/page.html'), options);
});

test('a page that a local file has made still counts as that file', async () => {
  const { dir, browser, navigate } = await openPage();
  const file = join(dir, 'salaries.html');
  await writeFile(file, `<script>onload = () => (location = URL.createObjectURL(new Blob(['9000'])))</script>`);
  const page = await vi.waitUntil(() => browser.pageById(1), options);
  navigate(pathToFileURL(file).href);
  await vi.waitFor(() => expect(page.url()).toMatch(/^blob:/), options);
  // The blob's address doesn't name the file. `PageNavigation` carries the contents of the old
  // document over when the new address starts with "blob:", so the set holds the blob and
  // "salaries.html", and `localFiles` picks out the latter.
  expect(page.localFiles()).toContain(pathToFileURL(file).href);
});

test("what the agent opens, and a page from disk, keep to the agent's limits", async () => {
  const { dir, browser, events, navigate } = await openPage();
  const visited: string[] = [];
  const site = createServer((request, response) => {
    visited.push(request.url!);
    // "/to/agents" is redirected to "/agents" on localhost. The first request is within the limits
    // and the second is not, so only "/to/agents" may appear in `visited`.
    const target = /^\/to(.*)/.exec(request.url!)?.[1];
    if (target) response.writeHead(302, { location: `http://localhost:${port}${target}` });
    response.end('<title>site</title>');
  });
  // A WebSocket arrives as an upgrade and not as a request, so it has to be recorded here too.
  site.on('upgrade', (request, socket) => {
    visited.push(request.url!);
    socket.destroy();
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void site.close());
  const { port } = site.address() as AddressInfo;
  const open = `http://127.0.0.1:${port}`;
  browser.limitAgent({
    isOpening: (url) => url.endsWith('agents'),
    isAllowed: async (url) => url.startsWith(open),
    areLimited: async () => true,
  });
  const page = await vi.waitUntil(() => browser.pageById(1), options);
  const away = (path: string) => `http://localhost:${port}/${path}`;

  navigate(`${open}/own`);
  await vi.waitFor(() => expect(events).toContainEqual(expect.objectContaining({ title: 'site' })), options);
  // The agent has to act on the page first. What the page requests after that is held to the
  // limits, although `navigate` opened it.
  await page.takeTurn(() => page.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 1, y: 1 }));
  // As an editor does with what the agent has written.
  await page.evaluate(`document.body.innerHTML = '<img src="${away('written')}"><img src="${open}/allowed">'`);
  await vi.waitFor(() => expect(visited).toContain('/allowed'), options);
  // Listens before the script runs, as a refusal that comes earlier would be missed.
  const refusal = new Promise((resolve) => page.onRefused(resolve));
  await page.evaluate(`location.href = '${away('script')}'`);
  expect(await refusal).toBe('limit');
  navigate(`${open}/to/agents`);
  await vi.waitFor(() => expect(visited).toContain('/to/agents'), options);
  await expect(page.load(`${open}/to/loaded`)).rejects.toThrow('ABORTED');

  const work = `new WebSocket('${away('socket')}'.replace('http', 'ws')); fetch('${away('worker')}')`;
  // Tries the ways in which a page can reach a server: icon, picture, frame, socket, beacon,
  // worker and a change of its own address. The title is set 1.5 s after that last attempt. If the
  // page had left, its timer would be gone and "ended" would never come.
  const content = `<link rel="icon" href="${away('icon')}"><img src="${away('picture')}"><iframe src="${away('frame')}"></iframe><script>
    new WebSocket('${away('socket')}'.replace('http', 'ws'));
    navigator.sendBeacon('${away('beacon')}');
    new Worker(URL.createObjectURL(new Blob([\`${work}\`])));
    fetch('${open}/fetched', { mode: 'no-cors' });
    setTimeout(() => (location.href = '${away('left')}'), 500);
    setTimeout(() => (document.title = 'ended'), 2000);
  </script>`;
  await writeFile(join(dir, 'page.html'), content);
  navigate(pathToFileURL(join(dir, 'page.html')).href);
  await vi.waitFor(() => expect(events).toContainEqual(expect.objectContaining({ title: 'ended' })), options);
  // Exact and in order, so any path of `away` would fail it. The browser asks for "/favicon.ico"
  // by itself, at no fixed time. "/fetched" is the one address within the limits that the page
  // from disk asks for.
  expect(visited.filter((path) => path !== '/favicon.ico')).toEqual([
    '/own',
    '/allowed',
    '/to/agents',
    '/to/loaded',
    '/fetched',
  ]);

  // The address must not be passed on in an event either, as whoever receives it could load it.
  expect(JSON.stringify(events)).not.toContain(away('icon'));

  // This address doesn't end in "agents", so it is the user's own, and the limits don't hold for
  // it even though localhost is beyond them.
  navigate(away('users'));
  await vi.waitFor(() => expect(visited).toContain('/users'), options);
});

test("pages of the agent's own server, and frames of other sites, keep to the agent's limits", async () => {
  const { browser } = await openPage();
  const visited: string[] = [];
  const attempts = (name: string) => `<script>
    fetch('/blocked/${name}-fetch').catch(() => undefined);
    new Image().src = '/blocked/${name}-picture';
  </script>`;
  // Functions, because `port` is known only once the server listens.
  const pages: Record<string, () => string> = {
    '/outer': () => `${attempts('page')}<iframe src="http://localhost:${port}/inner"></iframe>`,
    '/inner': () => `${attempts('frame')}<script>
      onload = () => setTimeout(() => (location.href = '/blocked/frame'), 500);
    </script>`,
  };
  const site = createServer((request, response) => {
    visited.push(request.url!);
    const content = pages[request.url!];
    response.writeHead(content ? 201 : 404, { 'content-type': 'text/html' });
    response.end(content?.());
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void site.close());
  const { port } = site.address() as AddressInfo;
  const open = `http://127.0.0.1:${port}`;
  browser.limitAgent({
    isOpening: () => false,
    // Here the path decides and not the host, so the frame on localhost may load while its own
    // requests to "/blocked/" may not.
    isAllowed: async (url) => !url.includes('/blocked/'),
    areLimited: async () => true,
  });
  const page = await vi.waitUntil(() => browser.pageById(1), options);
  const refusal = new Promise((resolve) => page.onRefused(resolve));
  await page.load(`${open}/outer`);
  expect(await refusal).toBe('limit');
  expect(visited.filter((path) => path !== '/favicon.ico')).toEqual(['/outer', '/inner']);
});

test.each([
  ["a page of the agent's own server has no connection, in any frame, window or worker, that passes its limits", true],
  ['a page has all of its connections if there are no limits', false],
])('%s', async (_, areLimited) => {
  const { browser } = await openPage();
  const visited: string[] = [];
  // Ends once the server must have seen what gets through.
  const attempts = (name: string) => `{
    const end = () => {
      const free = [self.RTCPeerConnection, self.WebTransport, self.SharedWorker].filter(Boolean);
      fetch('${open}/${name}/' + free.length, { mode: 'no-cors' });
    };
    fetch('${away}/fetched', { mode: 'no-cors' }).catch(() => undefined).then(() => {
      try {
        new WebSocket('${away}/socket').onerror = end;
      } catch {
        end();
      }
    });
  }`;
  // The code also goes into a `srcdoc` attribute in double quotes, so `attempts` must not contain
  // any itself.
  const inline = (name: string) => `<script>${attempts(name)}</script>`;
  // Without `allow-same-origin`, each of these frames has an opaque origin. Each reports under its
  // own name, so a single one that is missed shows up.
  const sandboxed = ['sandboxed1', 'sandboxed2', 'sandboxed3', 'sandboxed4', 'sandboxed5', 'sandboxed6'];
  const site = createServer(({ url }, response) => {
    visited.push(url!);
    response.setHeader('content-type', url!.endsWith('.js') ? 'text/javascript' : 'text/html');
    if (url === '/worker.js') return void response.end(attempts('worker'));
    if (url !== '/') return void response.end();
    // "/prefetched" is in neither list of expected paths, so it must not arrive with or without
    // limits.
    const rules = { prefetch: [{ urls: [`${away}/prefetched`], eagerness: 'immediate' }] };
    response.end(`<!doctype html><script type="speculationrules">${JSON.stringify(rules)}</script>
      ${inline('page')}<iframe srcdoc="${inline('frame')}"></iframe>
      ${sandboxed.map((name) => `<iframe sandbox="allow-scripts" srcdoc="${inline(name)}"></iframe>`).join('')}
      <script>
        new WebSocket('/reload');
        new Worker('/worker.js');
        new Worker(URL.createObjectURL(new Blob([${JSON.stringify(attempts('blob'))}])));
        navigator.serviceWorker?.register('/service.js');
      </script>`);
  });
  site.on('upgrade', ({ url }, socket) => {
    visited.push(url!);
    socket.destroy();
  });
  // Without a host, the server listens on all addresses, so that `open` and `away` both reach it.
  await once(site.listen(0), 'listening');
  onTestFinished(() => void site.close());
  const { port } = site.address() as AddressInfo;
  const open = `http://127.0.0.1:${port}`;
  const away = `http://localhost:${port}`;
  browser.limitAgent({
    isOpening: () => true,
    isAllowed: async (url) => !areLimited || url.startsWith(open),
    areLimited: async () => areLimited,
  });
  const page = await vi.waitUntil(() => browser.pageById(1), options);
  await page.load(open);

  // The number at the end of a reported path counts the constructors that the script still finds.
  // A window has all three, which gives "/page/3". A dedicated worker has only `WebTransport`,
  // which gives "/worker/1". With limits, both must be 0.
  const [inWindow, inWorker] = areLimited ? [0, 0] : [3, 1];
  const ended = [
    ...['page', 'frame', ...sandboxed].map((name) => `/${name}/${inWindow}`),
    ...['worker', 'blob'].map((name) => `/${name}/${inWorker}`),
  ];
  // "/service.js" is on the allowed host, yet with limits it must not be requested.
  const passing = areLimited ? [] : ['/fetched', '/socket', '/service.js'];
  // Each frame and worker asks for "/fetched" and "/socket", so duplicates are removed before the
  // exact comparison.
  await vi.waitFor(
    () =>
      expect([...new Set(visited)].filter((path) => path !== '/favicon.ico').sort()).toEqual(
        ['/', '/reload', '/worker.js', ...ended, ...passing].sort(),
      ),
    options,
  );
  // Reads the constructor in the same step that opens the window, before any later step could
  // remove it. The user gesture keeps the popup blocker from making `open` return null.
  const expression = 'typeof open("").RTCPeerConnection';
  const { result } = await page.send('Runtime.evaluate', { expression, userGesture: true });
  expect(result.value).toBe(areLimited ? 'undefined' : 'function');
});

/** Serves the pages that are added, and "/nothing", under three hosts: the agent may use the first, but not the second. */
async function openLimitedPage() {
  const { browser, navigate } = await openPage();
  const visited: string[] = [];
  const pages: Record<string, string> = {};
  const site = createServer(({ url }, response) => {
    visited.push(url!);
    // A 204 has no document, so the browser stays on the page that it shows.
    response.statusCode = url === '/nothing' ? 204 : 200;
    response.setHeader('content-type', 'text/html');
    response.end(pages[url!]);
  });
  await once(site.listen(0), 'listening');
  onTestFinished(() => void site.close());
  const { port } = site.address() as AddressInfo;
  // `other` is allowed like `open`, but counts as another computer's, as `networkInterfaces` is
  // empty here.
  const [open, away, other] = ['127.0.0.1', 'localhost', '[::ffff:127.0.0.1]'].map((host) => `http://${host}:${port}`);
  browser.limitAgent({
    isOpening: () => false,
    isAllowed: async (url) => !url.startsWith(away!),
    areLimited: async () => true,
  });
  const page = await vi.waitUntil(() => browser.pageById(1), options);
  return { page, navigate, visited, pages, open: open!, away: away!, other: other! };
}

test('a page keeps to the limits until one of another site has arrived, which is free', async () => {
  const { page, navigate, visited, pages, open, away, other } = await openLimitedPage();
  // The script element is left open, so that each caller can add to it and must close it. A new
  // frame every 100 ms shows whether its window has the constructor from the start, and reports
  // that as "/page/undefined" or "/page/function".
  const attempts = (name: string) => `<body><script>
    setInterval(() => {
      const frame = document.createElement('iframe');
      document.body.append(frame);
      new Image().src = '${away}/sent';
      new Image().src = '${open}/${name}/' + typeof frame.contentWindow.RTCPeerConnection;
      frame.remove();
    }, 100);`;
  // The page first heads for "/nothing", which leaves it in place, and after 1.5 s for a blob that
  // it has made. Neither is the arrival of another site, so the limits must hold throughout. The
  // closing tag in the string is escaped, or it would end the outer script.
  Object.assign(pages, {
    '/': `${attempts('page')}
      location.href = '${other}/nothing';
      const next = new Blob([${JSON.stringify(attempts('next'))}, '<\\/script>'], { type: 'text/html' });
      setTimeout(() => (location.href = URL.createObjectURL(next)), 1500);
    </script>`,
    '/other': `<img src="${away}/free"><script>new Image().src = '/' + typeof RTCPeerConnection</script>`,
  });
  await page.load(open);
  await vi.waitFor(() => expect(visited.filter((path) => path.startsWith('/next')).length).toBeGreaterThan(5), options);
  const sent = new Set(visited);
  // On a busy computer, a page can still make frames while the browser replaces it, and no script reaches these.
  sent.delete('/page/function');
  expect(sent).toEqual(new Set(['/', '/page/undefined', '/nothing', '/next/undefined']));

  // Now a document of another site does arrive. Its picture from `away` must load, and it must
  // find the constructor.
  navigate(`${other}/other`);
  await vi.waitFor(() => expect(visited).toEqual(expect.arrayContaining(['/free', '/function'])), options);
});

test.each([0, 300])(
  'a page still keeps to the limits when the next one leads back to it after %s ms',
  async (pause) => {
    const { page, visited, pages, open, away, other } = await openLimitedPage();
    // `pageshow` also fires when the browser brings back a page that it has kept, where the script
    // doesn't run again. `sessionStorage` outlasts the visit to "/back", so the first showing
    // leaves after 200 ms and the second starts to send. With a pause of 0, "/back" returns while
    // it is still being parsed.
    Object.assign(pages, {
      '/': `<script>
      const send = () => {
        fetch('${away}/sent', { mode: 'no-cors' }).catch(() => undefined);
        fetch('/works');
      };
      addEventListener('pageshow', () => {
        if (sessionStorage.left) setInterval(send, 10);
        else setTimeout(() => (location.href = '${other}/back'), 200);
        sessionStorage.left = 1;
      });
    </script>`,
      '/back': `<script>${pause ? `setTimeout(() => history.back(), ${pause})` : 'history.back()'}</script>`,
    });
    await page.load(open);
    await vi.waitFor(() => expect(visited).toContain('/back'), options);
    const left = visited.indexOf('/back');
    // "/works" is requested only after the return, and right after an attempt at "/sent". More
    // than 20 of them therefore mean as many attempts that the server would have seen.
    await vi.waitFor(
      () => expect(visited.slice(left).filter((path) => path === '/works').length).toBeGreaterThan(20),
      options,
    );
    expect(visited).not.toContain('/sent');
  },
);
