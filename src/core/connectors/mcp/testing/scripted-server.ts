/*
 * Lets tests run the real driver against a table of replies instead of a network. The fetcher
 * gives each request a name, records it and answers with the reply of that name, or with a 404.
 * Tests can change the table at any time and inspect the recorded requests afterwards.
 */
import type { Fields } from '#shared/lib/fields';
import type { McpDriverOptions } from '../../collaborators.ts';
import { ConnectorMcpDriver } from '../driver.ts';

export const ORIGIN = 'https://mcp.test';
export const ENDPOINT = `${ORIGIN}/mcp`;
export const TOOL = { name: 'echo', inputSchema: { type: 'object', additionalProperties: false } };

interface Received {
  /** The JSON-RPC method, "DELETE", or else the path. */
  name: string;
  url: string;
  headers: Headers;
  body: string;
  id?: number;
  signal: AbortSignal;
}

export type Reply = (request: Received) => Response | Promise<Response>;

/**
 * Returns a function because the body of a `Response` can be read only once, so each request needs
 * a new one.
 */
export const status = (code: number, headers?: Record<string, string>) => () =>
  new Response(null, { status: code, headers });
/**
 * Repeats the id of the request, since the transport refuses a response with another id.
 */
export const result =
  (value: unknown, headers?: Record<string, string>): Reply =>
  ({ id }) =>
    Response.json({ jsonrpc: '2.0', id, result: value }, { headers });
/**
 * Never answers and fails only when the request is aborted, which suits tests of timeouts.
 */
export const silence: Reply = ({ signal }) =>
  new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));

/** A driver whose server works, until a test replaces one of its `replies`. */
export function scriptedServer(options: Partial<McpDriverOptions> = {}) {
  const received: Received[] = [];
  const replies: Record<string, Reply> = {
    initialize: result({ protocolVersion: '2025-03-26', capabilities: {}, serverInfo: {} }, { 'Mcp-Session-Id': 's1' }),
    'notifications/initialized': status(202),
    'tools/list': result({ tools: [TOOL] }),
    'tools/call': result({ content: [] }),
  };
  // The given options come last, so they can replace even the fetcher.
  const driver = new ConnectorMcpDriver({
    url: ENDPOINT,
    allowedDomains: ['mcp.test'],
    async fetcher(url, init) {
      const body = (init.body ?? '') as string;
      const { pathname } = new URL(url);
      // A DELETE has no body and falls back to its HTTP method. A request to any other path, such
      // as `/token`, is named after that path.
      const { id, method = init.method }: Fields =
        pathname === '/mcp' ? JSON.parse(body || '{}') : { method: pathname };
      const headers = new Headers(init.headers);
      const request = { name: method as string, id: id as number, url, body, headers, signal: init.signal! };
      received.push(request);
      // The table is read for each request, so a replaced reply takes effect from the next one.
      return (replies[request.name] ?? status(404))(request);
    },
    ...options,
  });
  return { driver, replies, received, names: () => received.map(({ name }) => name) };
}
