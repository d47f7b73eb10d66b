/*
 * Sets up a real embedded browser, the control service that commands its tabs, the pipe server
 * that the skill's client talks to, and a local site with sample pages. A command goes from the
 * client process through the pipe server and the executor to the control service, which finds the
 * page in the browser. Tabs are opened as a window would open them, over an emitter that stands
 * for the socket, and become known to the control service once the browser reports them attached.
 * Everything lives in one temporary directory, and `dispose` takes it all down.
 */
import { execFile } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { vi } from 'vitest';
import type { WebSocket } from 'ws';
import type { EmbeddedCommand, EmbeddedEvent } from '#shared/desktop/embedded';
import { delay } from '#shared/lib/async';
import { createPlatform } from '#shell';
import { WEB_PATH, webService } from '../../dev/cloud/web/web-service.ts';
import { createPreviewPartition } from '../../src/core/desktop/embedded/preview-partition.ts';
import { BrowserControlService } from '../../src/core/tools/browser/browser-control.ts';
import { BrowserPipeProxy } from '../../src/core/tools/browser/browser-pipe-proxy.ts';
import { createBrowserPipeExecutor } from '../../src/core/tools/browser/executor.ts';
import { findBrowser } from '../../src/shell/browser/find-browser.ts';
import { EmbeddedBrowser } from '../../src/shell/embedded/embedded-browser.ts';
import { BrowserClient } from './browser-client.ts';

const CLIENT = join(import.meta.dirname, '../../resources/skills/in-app-browser/scripts/browser-cli.mjs');
const CONVERSATION = 'conversation';
/**
 * Counted in bytes, not characters: 4,000 Chinese characters take three bytes each in UTF-8 and
 * would already exceed this.
 */
const MAX_OUTPUT_BYTES = 10_000;

/** Runs the in-app browser and its tool server without the application, and the sample pages beside them. */
export async function startAgentBrowser(scaleFactor = 1) {
  const dir = await mkdtemp(join(tmpdir(), 'agent-browser-'));
  const pages = webService.create({ tickets: undefined!, control: { dialect: 'usual' } });
  // The sample pages get the first chance to answer. Any other address returns the HTML given in
  // its own query, so a test can define a page inside its link.
  const site = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://site');
    // Never answers, like a host that a company blocks.
    if (pathname === '/blocked' || (await pages.handle(request, response))) return;
    // A missing parameter gives `Number(null)`, which is 0, so only addresses that ask for a delay
    // are held back.
    await delay(Number(searchParams.get('delay')));
    const html = `<!doctype html><meta charset="utf-8">${searchParams.get('html') ?? ''}`;
    response.setHeader('Content-Type', searchParams.get('type') ?? 'text/html').end(html);
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;

  const platform = createPlatform({ dataDir: dir });
  const browser = new EmbeddedBrowser({
    platform,
    program: findBrowser(platform, process.env),
    profileDir: join(dir, 'profile'),
    store: { read: async () => undefined, write: async () => undefined, clear: async () => undefined },
    log: { warn: () => undefined },
    scaleFactor: async () => scaleFactor,
    onCrash: () => undefined,
    openExternal: () => undefined,
  });

  /** Sends what the user does to the latest tab. */
  let user: (command: EmbeddedCommand) => void;

  /** Does what the window does for a new tab. */
  async function openTab(url: string): Promise<void> {
    const ticket = await browser.open(createPreviewPartition('persist:zarn-preview-browser'));
    // Text messages are events and binary ones are ignored. Registering the tab under the
    // conversation that `run` passes is what lets the client's commands find it.
    const send = (data: string | Buffer) => {
      const event = typeof data === 'string' ? (JSON.parse(data) as EmbeddedEvent) : undefined;
      if (event?.type === 'attached') control.registerTab(`tab-${event.pageId}`, event.pageId, CONVERSATION);
    };
    // An emitter in place of a socket: commands reach the browser as `message` events, and the
    // browser's answers arrive in `send`. Its `readyState` equals `OPEN`, so it looks connected.
    const socket = Object.assign(new EventEmitter(), { OPEN: 1, readyState: 1, close: () => undefined, send });
    const command = (each: EmbeddedCommand) => void socket.emit('message', JSON.stringify(each));
    user = command;
    // An emitter does not queue, so the browser must be listening before the commands below are
    // sent. The size is set before the address, so that the page is laid out at 1024 by 768.
    browser.takeTicket(ticket)!(socket as unknown as WebSocket);
    command({ type: 'visible', isVisible: false });
    command({ type: 'view', width: 1024, height: 768, colorScheme: 'light' });
    command({ type: 'navigate', url });
  }

  // Shared by the control service and the pipe server, so both apply the same rules: every host is
  // accepted, and a file is refused if its path begins with `private` in the temporary directory,
  // such as `private.html`.
  const limits = {
    requireHost: async () => undefined,
    mayReadFile: async (_conversationId: string, path: string) => !path.startsWith(join(dir, 'private')),
  };
  const control = new BrowserControlService({
    pageById: (id) => browser.pageById(id),
    hasWindow: () => true,
    requestTab: ({ url }) => void openTab(url),
    isDockFull: () => false,
    limits,
    onTabUpdated: () => undefined,
  });
  const server = new BrowserPipeProxy({
    tcp: true,
    configProvider: () => ({ skillToken: 'token' }),
    isAtWork: () => true,
    limits,
    executor: async () => createBrowserPipeExecutor(control),
  });
  await server.start();

  // This replaces the whole environment of the client process, which therefore sees nothing of the
  // test's own variables. The token has to equal the one in `configProvider`.
  const env = { ZARN_DOCK_API_BASE: server.origin!, ZARN_SKILL_TOKEN: 'token' };
  /** Runs the skill's client and returns what it prints, which a model has to read. */
  function run(command: string, ...args: string[]): Promise<string> {
    return new Promise((resolve, reject) => {
      const line = [CLIENT, command, ...args, '--conversation', CONVERSATION];
      // The exit status is ignored because a refused command's printed reply is what many tests
      // examine. Only output that is too long rejects.
      execFile(process.execPath, line, { env }, (_error, output) => {
        if (Buffer.byteLength(output) <= MAX_OUTPUT_BYTES) resolve(output.trim());
        else reject(new Error(`${command} printed ${Buffer.byteLength(output)} bytes`));
      });
    });
  }

  /** Returns a function that runs commands on the tab. An element is named by a part of its line. */
  const operate =
    (tabId: string) =>
    async (command: string, element = '', ...args: string[]): Promise<string> => {
      if (!element) return run(command, '--tab', tabId, ...args);
      // Takes a new snapshot every 300 ms until a line contains the text, so elements that appear
      // late are found. The first match wins, and its first word is the reference: `e12 button
      // "OK"` gives `e12`.
      const find = async () =>
        (await run('snapshot', '--tab', tabId)).split('\n').find((line) => line.includes(element));
      const line = await vi.waitUntil(find, { interval: 300 });
      return run(command, '--tab', tabId, '--ref', line!.split(' ', 1)[0]!, ...args);
    };

  return {
    dir,
    run,
    /** Calls the tool server without the skill's client, which takes longer. */
    client: new BrowserClient(env, CONVERSATION),
    // Looks up `user` at each call, because opening another tab replaces it.
    user: (command: EmbeddedCommand) => user(command),
    web: (name: string) => origin + WEB_PATH + name,
    /** The address of a page with this content. */
    page: (html: string) => `${origin}/?html=${encodeURIComponent(html)}`,
    async open(url: string) {
      const { tabId } = JSON.parse(await run('open', '--url', url)) as { tabId: string };
      return operate(tabId);
    },
    /** Returns the file's address. The agent may not read files whose names begin with "private". */
    async write(name: string, html: string): Promise<string> {
      await writeFile(join(dir, name), `<!doctype html><meta charset="utf-8">${html}`);
      return pathToFileURL(join(dir, name)).href;
    },
    /** Opens a local page, which only the user can. */
    async visit(url: string) {
      await openTab(url);
      // `openTab` returns before the browser has reported the page, so this polls until the tab is
      // registered.
      const isOpen = () => control.findTabByUrl(url.toLowerCase(), CONVERSATION);
      return operate((await vi.waitUntil(isOpen))!.tabId);
    },
    // Requests to `/blocked` stay open, so their connections are cut, or the site could not finish
    // closing. The directory goes last because it contains the profile that the browser uses until
    // it is disposed.
    async dispose(): Promise<void> {
      server.stop();
      control.stop();
      await browser.dispose();
      site.closeAllConnections();
      site.close();
      await rm(dir, { recursive: true, force: true });
    },
  };
}
