import type { Fetcher, McpDriverOptions, McpOAuthSettings } from '../../collaborators.ts';

// The client only talks to HTTPS hosts with a domain, so local servers get such a name.
const LOCAL = 'http://localhost:';
const PUBLIC = 'https://mcp.test:';

const toPublic = (text: string) => text.replaceAll(LOCAL, PUBLIC);
const toLocal = (text: string) =>
  text.replaceAll(PUBLIC, LOCAL).replaceAll(encodeURIComponent(PUBLIC), encodeURIComponent(LOCAL));

const fetcher: Fetcher = async (url, init) => {
  const response = await fetch(toLocal(url), {
    ...init,
    body: typeof init.body === 'string' ? toLocal(init.body) : null,
  });
  const headers = [...response.headers].map(([name, value]): [string, string] => [name, toPublic(value)]);
  const isJson = response.headers.get('content-type')?.includes('json');
  return new Response(isJson ? toPublic(await response.text()) : response.body, { status: response.status, headers });
};

export function memoryStore(): McpOAuthSettings['store'] {
  let saved: unknown;
  return { load: async () => saved, save: async (state) => void (saved = state) };
}

/** Options for a server on localhost whose authorization page redirects at once. */
export function localOptions(url: string, oauth?: Partial<McpOAuthSettings>): McpDriverOptions {
  const openAuthorizationUrl = async (address: string) => void (await fetch(toLocal(address)));
  return {
    url: toPublic(url),
    allowedDomains: ['mcp.test'],
    fetcher,
    oauth: { store: memoryStore(), openAuthorizationUrl, ...oauth },
  };
}
