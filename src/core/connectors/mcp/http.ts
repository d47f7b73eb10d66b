/*
 * Keeps a connector's requests on HTTPS and inside its allowed domains. The wrapped `fetch`
 * validates the address anew on each call, then checks the response for signs of a redirect before
 * handing it out.
 */
import { isIP } from 'node:net';
import type { Fetcher } from '../collaborators.ts';
import { fail } from './errors.ts';

const DOMAIN = /^[a-z0-9][a-z0-9.-]*[a-z0-9]$/;

/** Accepts only HTTPS addresses in one of the domains, without a login or a fragment. */
export function validateConnectorMcpUrl(text: unknown, allowedDomains: readonly string[]): URL {
  if (typeof text !== 'string' || !URL.canParse(text)) fail('UNTRUSTED_ENDPOINT');
  const url = new URL(text);
  const host = url.hostname.replace(/^\[|\]$/g, '');
  // `href` still shows a bare trailing "#", for which `url.hash` would be empty.
  const isPlain = url.protocol === 'https:' && !url.username && !url.password && !url.href.includes('#');
  // With "mcp.test" allowed, "a.mcp.test" passes and "amcp.test" doesn't. Entries without a dot
  // and IP addresses are dropped, so an empty list admits nothing.
  const isAllowed = allowedDomains
    .map((domain) => domain.toLowerCase())
    .filter((domain) => DOMAIN.test(domain) && domain.includes('.') && !isIP(domain))
    .some((domain) => host === domain || host.endsWith(`.${domain}`));
  return isPlain && isAllowed && !isIP(host) ? url : fail('UNTRUSTED_ENDPOINT');
}

export type FetchSafe = (url: string, init: RequestInit & { signal: AbortSignal }) => Promise<Response>;

/** Returns a `fetch` that stays inside the domains and refuses redirects. */
export function createFetchSafe(fetcher: Fetcher, allowedDomains: readonly string[]): FetchSafe {
  return async (url, init) => {
    const { href } = validateConnectorMcpUrl(url, allowedDomains);
    init.signal.throwIfAborted();
    const response = await fetcher(href, { ...init, redirect: 'error' });
    const { status, redirected } = response;
    // A `Response` built by hand has an empty `url`, which is no sign of a redirect.
    const isRedirect = redirected || (response.url !== '' && response.url !== href) || (status >= 300 && status < 400);
    if (!init.signal.aborted && !isRedirect) return response;
    discard(response);
    init.signal.throwIfAborted();
    return fail('UNTRUSTED_ENDPOINT');
  };
}

export function discard(response: Response): void {
  response.body?.cancel().catch(() => undefined);
}
