/*
 * Compares the browser's snapshot with Playwright's accessibility tree on pages that were not
 * written for these tests. A local server delivers installed documentation to two browsers: a tab
 * of the application, driven through the tool server, and a plain browser that serves as the
 * reference. Both load the same address in a view of the same size, so differences come from the
 * snapshot. The tab is shared, and each test navigates it first.
 */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { Browser } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { computer, setUpJourney } from '../support/journey.ts';
import { skillEnvironment } from '../tools/skill-client.ts';
import { BrowserClient, type BrowserTab } from './browser-client.ts';
import { launchPlainBrowser } from './plain-browser.ts';

const MODULES = join(import.meta.dirname, '../../node_modules');
const REPORT = join(MODULES, 'pngjs/coverage/lcov-report/index.html');
/** Documentation and examples of installed packages. Those that this machine lacks are left out. */
const PAGES = [
  REPORT,
  join(MODULES, 'pptxtojson/index.html'),
  '/usr/share/doc/libjs-underscore/index.html',
  '/usr/share/doc/nodejs/api/async_hooks.html',
  '/usr/share/doc/python3/python-policy.html',
  '/usr/share/doc/ninja-build/manual.html',
  '/usr/share/doc/valgrind/html/ms-manual.html',
].filter(existsSync);
const TYPES: Record<string, string> = { '.html': 'text/html', '.css': 'text/css', '.js': 'text/javascript' };
/**
 * Matches the role at the start of a line in Playwright's tree, such as `- link "Home"`. The
 * optional quote covers lines that are quoted because of special characters in the name.
 */
const CONTROL = /^\s*- '?(link|button|textbox|searchbox|checkbox|radio|combobox)\b/gm;
/**
 * Maps roles that Playwright tells apart to the names that the snapshot uses for the same
 * controls.
 */
const SAME_ROLES: Record<string, string> = { searchbox: 'textbox', combobox: 'listbox' };

const site = createServer(({ url = '' }, response) => {
  // The request path is the absolute path of a file. Parsing it as a URL decodes it and resolves
  // dot segments before the check of the folders below.
  const path = fileURLToPath(new URL(url, 'file:///'));
  // The policy keeps the pages off the internet.
  const headers = {
    'content-type': TYPES[extname(path)] ?? '',
    'content-security-policy': "default-src 'self' 'unsafe-inline' 'unsafe-eval' data:",
  };
  if (![MODULES, '/usr/share/'].some((root) => path.startsWith(root))) return void response.writeHead(403).end();
  readFile(path).then(
    (body) => response.writeHead(200, headers).end(body),
    () => response.writeHead(404).end(),
  );
});
/**
 * Reads the port from the running server, so it must not be called before the server listens.
 * Characters that a URL cannot hold are encoded.
 */
const urlOf = (path: string) =>
  `http://127.0.0.1:${(site.address() as AddressInfo).port}${pathToFileURL(path).pathname}`;
let tab: BrowserTab;
let plain: Browser;

setUpJourney();
beforeAll(async () => {
  // Port 0 lets the system choose a free one.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  // A tab that is never shown has a known size.
  tab = await new BrowserClient(await skillEnvironment(), 'off-screen').open('about:blank');
  plain = await launchPlainBrowser(computer.dir);
}, 120_000);
afterAll(async () => {
  await plain.close();
  site.close();
  // Closing the server just stops new connections. Those that a browser keeps open would otherwise
  // hold it up.
  site.closeAllConnections();
});

test.each(PAGES)('the snapshot finds the controls that Playwright finds in %s', async (path) => {
  const reference = await plain.newPage({ viewport: { width: 1024, height: 768 } });
  await Promise.all([reference.goto(urlOf(path)), tab.call('navigate', { url: urlOf(path) })]);
  const tree = await reference.locator('body').ariaSnapshot();
  // Keeps one entry per control, so the sorted comparison below checks how many there are of each
  // role, but not their order.
  const expected = [...tree.matchAll(CONTROL)].map(([, role]) => SAME_ROLES[role!] ?? role!);
  const elements = await tab.elements();
  // Drops the roles that the reference is not searched for, such as tabs and sliders.
  const found = elements.filter(({ role = '' }) => /^(link|button|textbox|checkbox|radio|listbox)$/.test(role));
  expect(found.map(({ role }) => role!).toSorted()).toEqual(expected.toSorted());

  const selectors = found.map(({ selector }) => selector);
  // Looks up each selector in the other browser and lists those that match nothing, so a failure
  // names them.
  expect(await reference.evaluate((all) => all.filter((each) => !document.querySelector(each)), selectors)).toEqual([]);
  await reference.close();
});

test.runIf(existsSync(REPORT))(
  'a link out of view can be clicked, and a key reaches the scripts of its page',
  async () => {
    await tab.call('navigate', { url: urlOf(REPORT) });
    await tab.act('click', { ref: (await tab.find('a[href="sync-reader.js.html"]')).ref });
    // The click starts a navigation, so the title changes some time after the reply.
    await expect.poll(async () => (await tab.call('state')).title).toContain('sync-reader.js');
    await tab.act('press', { key: 'n' });
    // The class is set by the report's own script in answer to the key, so its appearance proves
    // that the key arrived there.
    expect(await tab.call('wait', { selector: '.highlighted' })).toMatchObject({ status: 200 });
  },
);
