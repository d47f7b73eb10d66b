import { createHash } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { requestOrigin, requestUrl, sendJson } from '../http.ts';
import { buildTarball } from './tarball.ts';
import type { Vendors } from './vendors.ts';

export const DOWNLOADS_PATH = '/downloads/';
export const NPM_PATH = '/npm/';

/** The query may ask for "redirects=N", and for a "fault": cut, changed or to-http. */
export function serveDownload({ files }: Vendors, request: IncomingMessage, response: ServerResponse): void {
  const { pathname, searchParams: query } = requestUrl(request);
  const content = files.get(pathname.slice(DOWNLOADS_PATH.length));
  const redirects = Number(query.get('redirects'));
  const fault = query.get('fault');
  if (!content) {
    sendJson(response, 404, { code: 'NOT_FOUND' });
  } else if (redirects > 0) {
    query.set('redirects', String(redirects - 1));
    response.writeHead(302, { Location: `${pathname}?${query}` }).end();
  } else if (fault === 'to-http') {
    response.writeHead(302, { Location: `http://${request.headers.host}${pathname}` }).end();
  } else {
    const body = fault === 'changed' ? Buffer.concat([content, Buffer.from('\n')]) : content;
    response.writeHead(200, { 'Content-Type': 'application/octet-stream', 'Content-Length': body.length });
    if (fault === 'cut') response.write(body.subarray(0, body.length / 2), () => response.destroy());
    else response.end(body);
  }
}

/** Enough of a registry for `npm install` of an unscoped package. */
export function serveNpm({ packages }: Vendors, request: IncomingMessage, response: ServerResponse): void {
  const [name = '', isTarball] = requestUrl(request).pathname.slice(NPM_PATH.length).split('/-/');
  const published = packages.get(name);
  if (!published) return sendJson(response, 404, { error: 'Not found' });
  const { version, files } = published;
  const tarball = buildTarball({ 'package.json': JSON.stringify({ name, version }), ...files });
  if (isTarball) return void response.end(tarball);
  const dist = {
    tarball: `${requestOrigin(request)}${NPM_PATH}${name}/-/${name}-${version}.tgz`,
    integrity: `sha512-${createHash('sha512').update(tarball).digest('base64')}`,
  };
  sendJson(response, 200, { name, 'dist-tags': { latest: version }, versions: { [version]: { name, version, dist } } });
}
