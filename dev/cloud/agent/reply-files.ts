/*
 * Publishes reply files under random IDs and serves them over HTTP, with a chosen kind of delivery
 * for trying out a client's downloads. Publishing returns the message part with the URL; a request
 * for that URL is checked for its ID, then its signature, then a redirect, and only then answered
 * with the file or a failure.
 */
import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { requestUrl, sendJson } from '../http.ts';

const FILES_PATH = '/cloud-files/';

/** How the host responds. A number is an HTTP status, and "flaky" fails only the first request. */
export type Delivery = 'plain' | 'chunked' | 'redirect' | 'cut' | 'flaky' | number;

export interface ReplyFile {
  name: string;
  mimeType: string;
  body: Buffer | string;
  delivery?: Delivery;
}

/** Serves the files of the cloud agent's replies under signed URLs. */
export class ReplyFiles {
  /**
   * Held in memory only, so URLs from before a restart get the 410 of an unknown ID.
   */
  readonly #files = new Map<string, ReplyFile & { sign: string }>();

  /** Returns the file part of a reply. */
  publish(host: string, file: ReplyFile): object {
    const fileId = randomUUID();
    const sign = randomUUID();
    // A copy, because `deliver` changes `delivery` on a flaky file. The caller's object keeps its
    // value, so every publication fails once.
    this.#files.set(fileId, { ...file, sign });
    const fileUrl = `https://${host}${FILES_PATH}${fileId}/${encodeURIComponent(file.name)}?sign=${sign}`;
    return { kind: 'file', file: { name: file.name, mimeType: file.mimeType, fileId, fileUrl } };
  }

  handle(request: IncomingMessage, response: ServerResponse): boolean {
    const { pathname, searchParams } = requestUrl(request);
    if (!pathname.startsWith(FILES_PATH)) return false;
    // Takes the ID from `/cloud-files/<id>/<name>`. The name isn't compared.
    const file = this.#files.get(pathname.slice(FILES_PATH.length).split('/')[0]!);
    if (!file) sendJson(response, 410, { code: 'EXPIRED' });
    else if (searchParams.get('sign') !== file.sign) sendJson(response, 403, { code: 'BAD_SIGNATURE' });
    else if (file.delivery === 'redirect' && !searchParams.has('moved')) {
      // The URL has a query already, as its `sign` has just matched, so `&` is right. `moved`
      // keeps the second request from being redirected again.
      response.writeHead(302, { Location: `${request.url}&moved=1` }).end();
    } else deliver(file, response);
    return true;
  }
}

function deliver(file: ReplyFile, response: ServerResponse): void {
  const { delivery } = file;
  if (delivery === 'flaky') file.delivery = 'plain';
  if (delivery === 'flaky' || typeof delivery === 'number') {
    return sendJson(response, delivery === 'flaky' ? 500 : delivery, { code: 'FAILED' });
  }
  const body = Buffer.from(file.body);
  // Without a length, Node sends the body in chunks.
  response.writeHead(200, {
    'Content-Type': file.mimeType,
    ...(delivery !== 'chunked' && { 'Content-Length': body.length }),
  });
  // The header promises the full length, but only half is written: 15 of 30 bytes, for example.
  // Destroying the connection in the callback lets that half go out first.
  if (delivery === 'cut') response.write(body.subarray(0, body.length >> 1), () => response.destroy());
  else response.end(body);
}
