/*
 * Checks how the drive client builds URLs, reads host names and replies, picks its base URL and
 * times an upload. Most cases call pure functions with edge values. The base URL test injects its
 * fetch function, and the last one sends a real file to a local server.
 */
import { once } from 'node:events';
import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { DRIVE_SPACE_FULL_CODE as FULL } from '#shared/drive/protocol';
import { delay } from '#shared/lib/async';
import { createDriveBaseUrlResolver } from './base-url.ts';
import { normalizeDriveHostname } from './hostname.ts';
import { hasSpaceFullCode, parseDriveEditedTime } from './replies.ts';
import { sendOnce } from './request.ts';
import { buildDriveListUrl, entryIdOf, normalizeListOptions } from './urls.ts';

test("a search word can't leave its literal", () => {
  const url = new URL(buildDriveListUrl('https://d', ' ', undefined, { keyword: "a\\' or '&x" }));
  // The backslash and both quotes each get a backslash in front, so the quote can't end the
  // literal. The "&" stays inside `queryParam` because it is encoded in the URL. The blank folder
  // id becomes the root.
  expect(url.searchParams.get('queryParam')).toBe(
    "recycled=false and parentFolder='root' and fileName contains 'a\\\\\\' or \\'&x'",
  );
  // As parts of a URL's path, "." and ".." would be resolved away and lead to another address.
  expect([' ', '.', '..'].map(entryIdOf)).toEqual([undefined, undefined, undefined]);
  expect(normalizeListOptions({ keyword: ' ', orderBy: 'a;b', pageSize: 0.5 })).toBeUndefined();
});

test.each([
  ['Host.example/path', 'https://host.example'],
  ['HTTP://host:81/path//?q', 'http://host:81/path'],
  ['https://', null],
  [' ', null],
])('the host name %j', (text, base) => expect(normalizeDriveHostname(text)).toBe(base));

test('times and the code for a full drive are read in every form', () => {
  const iso = '2026-01-01T00:00:00.000Z';
  expect([1_767_225_600, 1_767_225_600_000, '1767225600', iso, 'soon', '', 1e99].map(parseDriveEditedTime)).toEqual([
    iso,
    iso,
    iso,
    iso,
    null,
    null,
    null,
  ]);
  // A digit right after the code makes it another number, and a key of an object doesn't count.
  expect([{ a: [{ b: FULL }] }, `code ${FULL}`, `${FULL}0`, { [FULL]: 1 }].map(hasSpaceFullCode)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test('the configuration may only name an HTTPS address, and only a usable one is cached', async () => {
  const named = ['http://plain', 'https://secure', 'https://later'];
  const resolve = createDriveBaseUrlResolver({
    addresses: () => ({ configUrl: 'https://config', defaultBaseUrl: 'https://default' }),
    fetchText: async () => JSON.stringify({ driveBaseUrl: named.shift() }),
  });
  expect([await resolve(), await resolve(), await resolve()]).toEqual([
    'https://default',
    'https://secure',
    'https://secure',
  ]);
});

test('the check before the end of a range may take longer than the connection may be idle', async () => {
  const path = join(await mkdtemp(join(tmpdir(), 'range-')), 'a.txt');
  onTestFinished(() => rm(dirname(path), { recursive: true }));
  // With one byte, the first piece is also the last, so `beforeEnd` runs before anything of the
  // file is sent.
  await writeFile(path, 'x');
  // Without `resume` the body would stay unread and "end" would never come.
  const server = createServer((request, response) => request.resume().on('end', () => response.end()));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const response = await sendOnce({
    method: 'PUT',
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    fileRange: { path, start: 0, end: 0, mtimeMs: (await stat(path)).mtimeMs },
    headers: {},
    // Twice the idle limit of 500 ms. The request succeeds only because `sendOnce` stops its idle
    // timer before it waits for this.
    beforeEnd: () => delay(1000),
    timeoutMs: 500,
    timeoutText: '',
  });
  expect(response.status).toBe(200);
});
