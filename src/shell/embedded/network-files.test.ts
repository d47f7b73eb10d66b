import { EventEmitter } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { WebSocket } from 'ws';
import type { EmbeddedCommand, EmbeddedEvent } from '#shared/desktop/embedded';
import { findBrowser } from '../browser/find-browser.ts';
import { createPlatform } from '../platform/create.ts';
import { EmbeddedBrowser } from './embedded-browser.ts';

test('a page from disk loads local files, but nothing from a network share', async () => {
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
  onTestFinished(async () => {
    await browser.dispose();
    await rm(dir, { recursive: true, force: true });
  });
  await writeFile(join(dir, 'frame.html'), '<title>local</title>');
  const content = `<iframe src="frame.html" onload="document.title = 'loaded'"></iframe>
    <img src="file://host/picture.png"><img src="file://host/%FF.png"><iframe src="file://host/frame.html"></iframe>
    <iframe sandbox src="frame.html" onload="this.onload = null; this.src = 'file://host/later.html'"></iframe>`;
  await writeFile(join(dir, 'page.html'), content);

  const events: EmbeddedEvent[] = [];
  const send = (data: string | Buffer) => typeof data === 'string' && events.push(JSON.parse(data) as EmbeddedEvent);
  const socket = Object.assign(new EventEmitter(), { OPEN: 1, readyState: 1, close() {}, send });
  const navigate = (url: string) => {
    const command: EmbeddedCommand = { type: 'navigate', url };
    socket.emit('message', JSON.stringify(command));
  };
  const refused = () =>
    events.flatMap((event) => (event.type === 'fail' && event.errorDescription === 'AccessDenied' ? event.url : []));
  const ticket = await browser.open({ name: 'test', allows: () => true });
  browser.takeTicket(ticket)!(socket as unknown as WebSocket);

  navigate(pathToFileURL(join(dir, 'page.html')).href);
  const options = { timeout: 20_000 };
  await vi.waitFor(() => expect(events).toContainEqual(expect.objectContaining({ title: 'loaded' })), options);
  await vi.waitFor(
    () =>
      expect(refused().sort()).toEqual(
        ['%FF.png', 'frame.html', 'later.html', 'picture.png'].map((name) => `file://host/${name}`),
      ),
    options,
  );
  navigate('file://host/page.html');
  await vi.waitFor(() => expect(refused()).toContain('file://host/page.html'), options);
});
