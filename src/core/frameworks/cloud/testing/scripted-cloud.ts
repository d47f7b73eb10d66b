/*
 * Runs a WebSocket server on the loopback interface for a test and connects a `CloudChatClient` to
 * it. The server records the headers of each upgrade request and each parsed frame, and sends
 * frames only when the test calls `send`. The upgrade handler reads `handshake` anew for each
 * request, so a change affects later connections and not open ones. Cleanup is registered with the
 * running test.
 */
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { type IncomingHttpHeaders, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import { onTestFinished } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { CloudChatClient, type CloudChatClientDeps } from '../client/client.ts';
import type { CloudChatFrame } from '../client/frames.ts';

export async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'cloud-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 3 }));
  return folder;
}

/** A cloud agent that sends only what the test tells it to, and a client for it. */
export async function startScriptedCloud(deps: CloudChatClientDeps = {}) {
  // Also holds sockets whose handshake was refused or left unanswered, which never become peers.
  const sockets = new Set<Duplex>();
  const peers: WebSocket[] = [];
  const cloud = {
    /** An HTTP status refuses the handshake. */
    handshake: 'accept' as 'accept' | 'silent' | number,
    headers: [] as IncomingHttpHeaders[],
    frames: [] as CloudChatFrame[],
    // Goes to the newest connection and throws if there is none yet. A string is sent as it is, so
    // a test can send malformed JSON.
    send(...frames: (object | string)[]) {
      for (const frame of frames) peers.at(-1)!.send(typeof frame === 'string' ? frame : JSON.stringify(frame));
    },
    /** Reads nothing more, so that even pings stay without a reply. */
    freeze: () => peers.forEach((peer) => peer.pause()),
    cut: () => sockets.forEach((socket) => socket.destroy()),
  };
  const webSockets = new WebSocketServer({ noServer: true });
  const server = createServer().on('upgrade', (request, socket, head) => {
    cloud.headers.push(request.headers);
    // A socket error without a listener would be thrown as an uncaught exception.
    sockets.add(socket.on('error', () => {}));
    if (typeof cloud.handshake === 'number') socket.end(`HTTP/1.1 ${cloud.handshake} No\r\n\r\n`);
    // With 'silent', the socket stays open without a response.
    if (cloud.handshake !== 'accept') return;
    webSockets.handleUpgrade(request, socket, head, (peer) => {
      peers.push(peer.on('message', (data: Buffer) => cloud.frames.push(JSON.parse(data.toString()))));
    });
  });
  // Port 0 lets the system choose a free port, which is known only once the server is listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');

  const logged: string[] = [];
  const logger = { info: (line: string) => void logged.push(line), warn: (line: string) => void logged.push(line) };
  // `deps` comes last, so a test's own logger replaces this one and `logged` then stays empty.
  const client = new CloudChatClient({ logger, credentialProvider: async () => 'secret-credential', ...deps });
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  client.start({ url, uid: 'user-1' });
  onTestFinished(() => {
    client.stop();
    cloud.cut();
    server.close();
  });
  return { cloud, client, url, logged };
}

export const artifact = (id: string, parts: object[], flags: { append?: boolean; final?: boolean } = {}) => ({
  id,
  result: { kind: 'artifact-update', append: true, ...flags, artifact: { parts } },
});

/**
 * The detail is encoded twice: `msgDetail` is itself a JSON string within the frame.
 */
export const wrapped = (detail: object, sessionId?: string) => ({
  msgType: 'a2a_response',
  sessionId,
  msgDetail: JSON.stringify(detail),
});
