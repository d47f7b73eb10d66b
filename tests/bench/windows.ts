/*
 * Opens the windows that the benchmarks measure: the application itself, or an empty page in the
 * same browser as a baseline. Both start a process, attach to its page through the profile folder
 * and wait in the page until it is usable. The caller gets the same kind of object from both and
 * has to close it, which ends the process.
 */
import { once } from 'node:events';
import { rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type WebSocket, WebSocketServer } from 'ws';
import { createPlatform } from '#shell';
import { findBrowser } from '../../src/shell/browser/find-browser.ts';
import { startBrowser } from '../../src/shell/browser/start-browser.ts';
import { windowArguments } from '../../src/shell/window/window-arguments.ts';
import type { TestComputer } from '../support/application.ts';
import { type PageTools, attachToPage } from './page-tools.ts';

export interface OpenWindow {
  page: PageTools;
  /** Epoch milliseconds at which the window became usable. */
  usableAt: number;
  /** The process that started the others: the core, or the browser of an empty page. */
  pid: number;
  close(): Promise<void>;
}

/** An expression to evaluate in the app's page. */
export const AGENT_IS_READY = `!document.querySelector('[data-testid="health-banner"]')?.checkVisibility({ opacityProperty: true })`;

export async function openApplication(computer: TestComputer, env?: NodeJS.ProcessEnv): Promise<OpenWindow> {
  await computer.launch(env);
  const page = await attachToPage(computer.profileDir);
  // The window counts as usable once the input has the focus, not when it is merely drawn.
  const usableAt = await page.timeWhen(`document.activeElement?.dataset.testid === 'composer-input'`);
  return { page, usableAt, pid: computer.pid, close: () => computer.stop() };
}

/** Baseline window: the same browser and settings with an empty page. The page may open WebSockets to its origin. */
export async function openEmptyPage(
  computer: TestComputer,
  onSocket: (socket: WebSocket) => void = () => undefined,
): Promise<OpenWindow> {
  const server = createServer((_request, response) => {
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end('<!doctype html><body></body>');
  });
  new WebSocketServer({ server }).on('connection', onSocket);
  // Port 0 lets the system choose a free one. The number is known only once the server listens,
  // and the browser's arguments need it.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');

  const profileDir = join(computer.dir, 'empty-page');
  // The browser writes its debugging port to this file. One left by an earlier start would name a
  // port that is no longer in use.
  await rm(join(profileDir, 'DevToolsActivePort'), { force: true });
  const platform = createPlatform({ dataDir: profileDir });
  const browser = startBrowser(platform, {
    program: findBrowser(platform, process.env),
    profileDir,
    headless: true,
    args: windowArguments({ pagePort: (server.address() as AddressInfo).port, headless: true, debugPort: 0 }),
    onCrash: () => undefined,
  });
  const page = await attachToPage(profileDir);
  // A new tab can be complete before it has gone anywhere, so the protocol has to show that the
  // served page is the one loaded.
  const usableAt = await page.timeWhen(`location.protocol === 'http:' && document.readyState === 'complete'`);
  return {
    page,
    usableAt,
    pid: browser.pid!,
    // Ends the browser first, so that it can't connect again. Connections kept open would
    // otherwise hold the server back from closing.
    async close() {
      await browser.end();
      server.closeAllConnections();
      server.close();
    },
  };
}
