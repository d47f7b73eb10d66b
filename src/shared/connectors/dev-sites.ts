/**
 * A package may only name HTTPS services on port 443 of a public domain, which a developer's computer can't offer. A
 * development build sends requests for this domain to the base address in `ZARN_DEV_SITES` instead. A host name that
 * starts with a number stands for that port on this computer, where an author's own server runs.
 */
export const DEV_SITES_DOMAIN = 'dev.pelvodevu.example';

/** Returns the local address for one in the development domain, and any other address unchanged. */
export function devSiteUrl(url: string, base: string | undefined): string {
  if (!base || !URL.canParse(url)) return url;
  const { hostname, pathname, search } = new URL(url);
  if (!hostname.endsWith(`.${DEV_SITES_DOMAIN}`)) return url;
  const port = /^\d+(?=\.)/.exec(hostname)?.[0];
  return `${port ? `http://127.0.0.1:${port}` : `${base}/${hostname}`}${pathname}${search}`;
}

/** Wraps a `fetch`. The response keeps the requested address, so it doesn't look like a redirect. */
export function withDevSites<Init>(send: (url: string, init: Init) => Promise<Response>, base: string | undefined) {
  return async (url: string, init: Init): Promise<Response> => {
    const local = devSiteUrl(url, base);
    const response = await send(local, init);
    if (local === url) return response;
    return Object.defineProperty(new Response(response.body, response), 'url', { value: url });
  };
}
