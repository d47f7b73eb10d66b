/*
 * Hands out a file's content in two requests: redirect stores a grant and answers 302, then serve
 * finds the grant by its query string and streams the file at the controlled speed. The control is
 * read through a function, and its queued faults can fail or shorten a download.
 */
import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { requestOrigin, requestUrl } from '../http.ts';
import type { DriveControl } from './control.ts';
import { DriveError, injected } from './errors.ts';
import { throttle } from './throttle.ts';

export const CONTENT_PATH = '/drive-content';

/** Contents are downloaded from a second origin, with a link that works once and needs no token. */
export class ContentLinks {
  readonly #control: () => DriveControl;
  readonly #links = new Map<string, { file: string; size: number }>();

  constructor(control: () => DriveControl) {
    this.#control = control;
  }

  redirect(file: string, size: number, request: IncomingMessage, response: ServerResponse): void {
    const link = new URL(`${CONTENT_PATH}?grant=${randomUUID()}`, requestOrigin(request));
    link.hostname = link.hostname === 'localhost' ? '127.0.0.1' : 'localhost';
    this.#links.set(link.search, { file, size });
    response.writeHead(302, { Location: link.href }).end();
  }

  async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const control = this.#control();
    const { search } = requestUrl(request);
    const link = this.#links.get(search);
    // Removed before any check, so a grant is spent even when the download then fails.
    this.#links.delete(search);
    if (request.headers.authorization) control.leakedCredentials.push(request.headers.authorization);
    if (!link) throw new DriveError(410, 'LINK_EXPIRED');
    const fault = control.nextContentFaults.shift();
    if (typeof fault === 'number') throw injected(fault);

    control.downloads++;
    response.writeHead(200, { 'Content-Type': 'application/octet-stream', 'Content-Length': link.size });
    // The end offset is inclusive: for 10 bytes, 5 - 1 = 4 sends five, while Content-Length still
    // promises 10.
    const end = fault ? Math.max(0, Math.floor(link.size / 2) - 1) : Infinity;
    const input = createReadStream(link.file, { end, highWaterMark: control.bytesPerSecond ? 16 * 1024 : 1024 * 1024 });
    // A client that cancels is no error.
    await pipeline(input, throttle(this.#control), response, { end: !fault }).catch(() => response.destroy());
    // After a cut the connection closes; after a stall it stays open with the rest missing.
    if (fault === 'cut') response.socket?.end();
  }
}
