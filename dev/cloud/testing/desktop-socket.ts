/*
 * Lets tests act as a desktop computer towards the cloud's WebSocket services. connectDesktop()
 * issues a credential, opens the socket and wraps it in a client that records what arrives. Tests
 * then send frames, such as those from reportFrame(), and wait with until() for the answer.
 */
import { once } from 'node:events';
import { dirname } from 'node:path';
import { vi } from 'vitest';
import { WebSocket } from 'ws';
import { type Fields, fieldsOf } from '#shared/lib/fields';
import { ACCOUNTS, type Account } from '../accounts.ts';
import type { Cloud } from '../cloud.ts';
import { openTicketIssuer } from '../tickets.ts';

/** A client that keeps the frames it receives. */
export class RecordingSocket {
  readonly frames: Fields[] = [];
  readonly socket: WebSocket;

  constructor(socket: WebSocket) {
    this.socket = socket;
    socket.on('message', (data: Buffer) => this.frames.push(fieldsOf(JSON.parse(data.toString()))));
  }

  send(frame: object): void {
    this.socket.send(JSON.stringify(frame));
  }

  /** Waits for the first frame whose JSON contains the text. */
  until(text: string): Promise<Fields> {
    // Searches from the first frame on, so a text that has already arrived resolves at once, even
    // if it answered an earlier request. The wait rejects after 20 seconds.
    return vi.waitUntil(() => this.frames.find((frame) => JSON.stringify(frame).includes(text)), 20_000);
  }
}

/** Connects to a service as the signed-in computer "pc-1". */
export async function connectDesktop(
  cloud: Cloud,
  service: 'cloudChat' | 'conversationReport' | 'phoneRelay',
  { sub, uid }: Account = ACCOUNTS[0],
): Promise<RecordingSocket> {
  // The issuer reads its key from this folder. The credential verifies only if the service checks
  // it with the same key.
  const tickets = await openTicketIssuer(dirname(cloud.caFile));
  const businessCredential = tickets.issue({ kind: 'credential', sub, scope: '' }, 600);
  const socket = new WebSocket(cloud.services.zones.prod[service].replace('wss:', 'ws:'), {
    headers: { businessCredential, 'x-uid': uid, 'x-device-id': 'pc-1' },
  });
  // Must listen before the wait for `open`, or frames sent right after the handshake could be
  // missed.
  const client = new RecordingSocket(socket);
  await once(socket, 'open');
  return client;
}

/** A snapshot of the turn "turn-1" in a local topic. */
export function reportFrame(conv_id: string, streamingText: string, isFinal: boolean, directives: object[] = []) {
  const header = { namespace: 'UserInteraction', name: 'DisplayStreamingText' };
  const response = { content: '', directives: [{ header, payload: { streamingText, isFinal } }, ...directives] };
  const interactions = [{ sync_interaction_id: 'turn-1', query: { content: '整理周报' }, response, status: 0 }];
  const conversations = [{ conv_id, title: '周报', interactions }];
  return { event: 'ReportConversations', data: { sandboxtype: 'pc-1', conversations } };
}
