import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import { parseJson } from '#shared/lib/json';
import { isReportConversationsAck } from '../topics/responses.ts';

/** The connection counts as lost if a frame takes longer than an uplink of this speed needs for it. */
const SLOWEST_UPLINK_BYTES_PER_MS = 2;
/** The close code of a socket that ended without a closing handshake. */
const CONNECTION_CUT = 1006;

/**
 * Resolves to whether the service has read the frame that was just sent, which is known once it answers the ping behind
 * it, sends a message or closes the socket. A successful write says nothing: without a network it succeeds as well.
 */
export function isReadByService(ws: WebSocket, bytes: number, answerTimeoutMs: number): Promise<boolean> {
  const payload = randomUUID();
  return new Promise((resolve) => {
    const settle = (isRead: boolean) => {
      clearTimeout(timer);
      ws.off('pong', handlePong).off('message', handleMessage).off('close', handleClose);
      resolve(isRead);
    };
    const handlePong = (answer: Buffer) => answer.toString() === payload && settle(true);
    const handleMessage = () => settle(true);
    const handleClose = (code: number) => settle(code !== CONNECTION_CUT);
    const timer = setTimeout(settle, answerTimeoutMs + bytes / SLOWEST_UPLINK_BYTES_PER_MS, false);
    ws.on('pong', handlePong).on('message', handleMessage).on('close', handleClose);
    ws.ping(payload);
  });
}

/** Resolves to whether the service has acknowledged the turn's final frame before the socket was closed. */
export function isAcknowledged(ws: WebSocket, syncInteractionId: string): Promise<boolean> {
  return new Promise((resolve) => {
    ws.once('close', () => resolve(false));
    ws.on('message', (data: Buffer) => {
      const text = data.toString();
      if (isReportConversationsAck(parseJson(text), text, syncInteractionId)) resolve(true);
    });
  });
}
