import type { IncomingHttpHeaders, IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { type Fields, isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { authenticate } from './authenticate.ts';
import { requestUrl } from './http.ts';
import type { TicketIssuer } from './tickets.ts';

const HISTORY_LIMIT = 200;
const REORDER_WAIT_MS = 50;
const DEEP_LEVELS = 200_000;

/** A number refuses with that HTTP status. "silent" never responds, and "close" drops the connection. */
export type Handshake = 'accept' | 'silent' | 'close' | number;

export interface SocketControl {
  handshake: Handshake;
  /** Each entry replaces `handshake` for one connection. */
  nextHandshakes: Handshake[];
  /** The probability that a frame, in either direction, cuts the socket instead of arriving. */
  cutChance: number;
  /** Sends every frame twice. */
  duplicate: boolean;
  /** Swaps frames that are sent in quick succession. */
  reorder: boolean;
  /** The headers of the latest opening requests. */
  handshakes: IncomingHttpHeaders[];
  /** The latest frames from clients. */
  received: Fields[];
}

export function socketControl(): SocketControl {
  return {
    handshake: 'accept',
    nextHandshakes: [],
    cutChance: 0,
    duplicate: false,
    reorder: false,
    handshakes: [],
    received: [],
  };
}

/** A reply that parses as JSON but overflows the stack of any recursive walk. */
export function deeplyNestedFrame(): string {
  return `{"msgType":"agent_response","nested":${'['.repeat(DEEP_LEVELS)}${']'.repeat(DEEP_LEVELS)}}`;
}

/** A signed-in desktop's connection. */
export interface Peer {
  uid: string;
  deviceId: string;
  /** The host and port under which the desktop reached the cloud. */
  host: string;
  /** Aborts when the socket closes. */
  closed: AbortSignal;
  send(frame: object | string): void;
  cut(): void;
}

interface EndpointOptions {
  path: string;
  tickets: TicketIssuer;
  control(): SocketControl;
  /** The set in which the endpoint keeps its open connections. */
  peers: Set<Peer>;
  onFrame(peer: Peer, frame: Fields): void | Promise<void>;
  onClose?(peer: Peer): void;
}

function remember<T>(history: T[], item: T): void {
  if (history.push(item) > HISTORY_LIMIT) history.shift();
}

export function refuseUpgrade(socket: Duplex, status: number): void {
  socket.end(`HTTP/1.1 ${status} Refused\r\nContent-Length: 0\r\nConnection: close\r\n\r\n`);
}

/** Returns the `upgrade` handler of an authenticated WebSocket endpoint with fault injection. */
export function createSocketEndpoint({ path, tickets, control, peers, onFrame, onClose }: EndpointOptions) {
  const server = new WebSocketServer({ noServer: true });
  const isCut = () => Math.random() < control().cutChance;

  const accept = (request: IncomingMessage, socket: Duplex, head: Buffer, uid: string) =>
    server.handleUpgrade(request, socket, head, (client) => {
      const closed = new AbortController();
      const write = (text: string) => (isCut() ? client.terminate() : client.send(text));
      let held: string | undefined;
      const release = () => {
        if (held !== undefined) write(held);
        held = undefined;
      };
      const peer: Peer = {
        uid,
        deviceId: String(request.headers['x-device-id']),
        host: String(request.headers.host),
        closed: closed.signal,
        cut: () => client.terminate(),
        send(frame) {
          const text = typeof frame === 'string' ? frame : JSON.stringify(frame);
          if (control().duplicate) write(text);
          if (control().reorder && held === undefined) {
            held = text;
            setTimeout(release, REORDER_WAIT_MS);
          } else {
            write(text);
            release();
          }
        },
      };
      const receive = async (text: string) => {
        if (isCut()) return client.terminate();
        const frame = parseJson(text);
        if (!isFields(frame)) return;
        remember(control().received, frame);
        await onFrame(peer, frame);
      };
      peers.add(peer);
      client.on('error', () => client.terminate());
      client.on('message', (data: Buffer) => void receive(data.toString()).catch(console.error));
      client.on('close', () => {
        peers.delete(peer);
        closed.abort();
        onClose?.(peer);
      });
    });

  return (request: IncomingMessage, socket: Duplex, head: Buffer): boolean => {
    if (requestUrl(request).pathname !== path) return false;
    remember(control().handshakes, request.headers);
    const handshake = control().nextHandshakes.shift() ?? control().handshake;
    const account = authenticate(request, tickets);
    socket.on('error', () => socket.destroy());
    if (handshake === 'silent') socket.resume();
    else if (handshake === 'close') socket.destroy();
    else if (handshake !== 'accept') refuseUpgrade(socket, handshake);
    else if (account) accept(request, socket, head, account.uid);
    else refuseUpgrade(socket, 401);
    return true;
  };
}
