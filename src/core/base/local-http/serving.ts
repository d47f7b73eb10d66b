import { createHash, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { rm } from 'node:fs/promises';
import { Server as HttpServer, type ServerResponse } from 'node:http';
import type { AddressInfo, Server } from 'node:net';
import { delay } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';

export function sendJson(response: ServerResponse, status: number, body: object): void {
  const text = JSON.stringify(body);
  response.writeHead(status, { 'content-type': 'application/json', 'content-length': Buffer.byteLength(text) });
  response.end(text);
}

/** Aborts if the caller goes away before it has the whole reply. What it has asked for must then not go on. */
export function signalOf(response: ServerResponse): AbortSignal {
  const caller = new AbortController();
  const end = () => {
    if (!response.writableFinished) caller.abort();
  };
  if (response.destroyed) end();
  else response.once('close', end);
  return caller.signal;
}

export function isBearer(authorization: string | undefined, token: string): boolean {
  const digest = (text: string) => createHash('sha256').update(text).digest();
  return token !== '' && timingSafeEqual(digest(authorization ?? ''), digest(`Bearer ${token}`));
}

export function portOf(server: Server): number {
  return (server.address() as AddressInfo).port;
}

const PIPE_WAITS_MS = [50, 100, 200, 400, 800, 1600];

/** Listens on the pipe, or else on a loopback port, by default a free one. */
export async function listen(server: Server, pipePath?: string, port = 0): Promise<void> {
  // Timers run on during sleep. An idle connection would be closed on waking, just when the agent uses it again.
  if (server instanceof HttpServer) server.keepAliveTimeout = 0;
  if (pipePath?.startsWith('\\\\.\\pipe\\')) return listenOnNamedPipe(server, pipePath);
  const start = () => once(pipePath ? server.listen(pipePath) : server.listen(port, '127.0.0.1'), 'listening');
  try {
    await start();
  } catch (error) {
    if (!pipePath || errorCode(error) !== 'EADDRINUSE') throw error;
    // A killed core leaves a stale socket file.
    await rm(pipePath);
    await start();
  }
}

/** Windows frees the name of a closed pipe only when its last client has closed its end as well. */
async function listenOnNamedPipe(server: Server, pipePath: string): Promise<void> {
  for (const waitMs of PIPE_WAITS_MS) {
    try {
      await once(server.listen(pipePath), 'listening');
      return;
    } catch (error) {
      if (errorCode(error) !== 'EADDRINUSE') throw error;
      await delay(waitMs);
    }
  }
  await once(server.listen(pipePath), 'listening');
}
