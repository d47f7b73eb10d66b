import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { parseJson } from '#shared/lib/json';

/** One service of the cloud. Answers true when the request was its own. */
export interface CloudModule {
  handle(request: IncomingMessage, response: ServerResponse): boolean | Promise<boolean>;
  /** The same for a request that would go on as a WebSocket. */
  upgrade?(request: IncomingMessage, socket: Duplex, head: Buffer): boolean;
}

export function requestUrl(request: IncomingMessage): URL {
  return new URL(request.url ?? '/', 'http://127.0.0.1');
}

export function requestOrigin({ socket, headers }: IncomingMessage): string {
  return `${'encrypted' in socket ? 'https' : 'http'}://${headers.host}`;
}

const bodies = new WeakMap<IncomingMessage, Promise<string>>();

/** Keeps the body, so a service can look at it and leave the request to the next one. */
function readBody(request: IncomingMessage): Promise<string> {
  if (!bodies.has(request)) bodies.set(request, collectBody(request));
  return bodies.get(request)!;
}

async function collectBody(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  return Buffer.concat(chunks).toString('utf8');
}

export async function readForm(request: IncomingMessage): Promise<URLSearchParams> {
  return new URLSearchParams(await readBody(request));
}

/** Parses the body as a JSON object. Returns an empty object for anything else. */
export async function readJson(request: IncomingMessage): Promise<Record<string, unknown>> {
  const value = parseJson(await readBody(request).catch(() => ''));
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
}

export function sendHtml(response: ServerResponse, html: string, status = 200): void {
  response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' }).end(html);
}

export function sendJson(response: ServerResponse, status: number, body: object | string): void {
  response.writeHead(status, { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store' });
  response.end(typeof body === 'string' ? body : JSON.stringify(body));
}
