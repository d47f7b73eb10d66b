/*
 * Gives the application's proxy-aware requests the interface of `fetch`. A `Request` normalizes
 * the input, the routes open the connection, and Node's answer is wrapped in a `Response` whose
 * decoded body is streamed.
 */
import { Readable } from 'node:stream';
import { type NetworkRoutes, decodedBody, openRequest } from '#core/base';
import type { Fetcher } from './collaborators.ts';

const STATUSES_WITHOUT_BODY = [204, 205, 304];
/** Some services and their firewalls refuse a request without one. */
const USER_AGENT = 'pelvo-devu-connectors';

/** A `fetch` that uses the user's proxy settings and the system's certificates. It never follows a redirect. */
export function routedFetch(routes: Pick<NetworkRoutes, 'requestWithProxyFallback'>): Fetcher {
  return async (url, init) => {
    const request = new Request(url, { ...init, signal: null });
    // The body is read into memory, so it can be sent again if the callback runs more than once.
    // The caller's headers come last and can replace the user agent.
    const options = {
      method: request.method,
      headers: { 'user-agent': USER_AGENT, ...Object.fromEntries(request.headers) },
      body: request.body ? new Uint8Array(await request.arrayBuffer()) : undefined,
      signal: init.signal ?? undefined,
    };
    const message = await routes.requestWithProxyFallback(url, (agent) =>
      openRequest(new URL(url), { ...options, agent }),
    );
    const { statusCode: status = 0, headersDistinct } = message;
    const headers = Object.entries(headersDistinct).map(([name, values = []]): [string, string] => [
      name,
      values.join(', '),
    ]);
    const hasBody = !STATUSES_WITHOUT_BODY.includes(status);
    // The `Response` constructor throws if these statuses come with a body. Draining the message
    // lets its connection finish.
    if (!hasBody) message.resume();
    const response = new Response(hasBody ? (Readable.toWeb(decodedBody(message)) as ReadableStream) : null, {
      status,
      headers,
    });
    // A constructed `Response` has an empty `url` that can't be assigned, so it is defined on the
    // object.
    return Object.defineProperty(response, 'url', { value: request.url });
  };
}
