import type { IncomingMessage } from 'node:http';
import { requestUrl } from './http.ts';

/** Services with a host name of their own are served under this path, followed by that name. */
export const SITES_PATH = '/sites';

/** Returns the path that the request addresses on the site, or undefined if it isn't for that site. */
export function sitePath(request: IncomingMessage, origin: string): string | undefined {
  const prefix = `${SITES_PATH}/${new URL(origin).host}`;
  const { pathname } = requestUrl(request);
  return pathname.startsWith(`${prefix}/`) ? pathname.slice(prefix.length) : undefined;
}
