/*
 * Turns frames passing through a transport into masked log lines, tagged with conversation and
 * request ids where these are known. The returned observer keeps a map from request to
 * conversation between calls, so it has to see a request before the answers to it.
 */
import { join } from 'node:path';
import { formatLogTime, maskCredentialInJson, type Logger } from '#core/base';
import { BoundedMap } from '#shared/lib/bounded-map';
import { fieldsOf, textOf } from '#shared/lib/fields';
import type { FrameObserver } from './transport.ts';

const FILE_NAME = 'e2a-messages.log';
const MAX_FRAME_LENGTH = 8_000;

/** Logs one line for each frame exchanged with the agent, for debugging. */
export function createE2aFrameSink(log: Pick<Logger, 'info' | 'writeRaw' | 'logDir'>): FrameObserver {
  log.info(`E2A 帧流量日志已启用：${join(log.logDir, '<YYYY-MM-DD>', FILE_NAME)}`);
  // Responses don't have to name their conversation.
  const conversationByRequest = new BoundedMap<string>();
  return (direction, message) => {
    const frame = fieldsOf(message);
    const requestId = textOf(frame.request_id) ?? textOf(frame.requestId);
    const conversationId =
      sessionOf(frame) ?? sessionOf(frame.params) ?? (requestId && conversationByRequest.get(requestId));
    // Learned from requests only: after an outgoing r1 with session c1, an incoming r1 without a
    // session is logged under c1.
    if (direction === 'out' && requestId && conversationId) conversationByRequest.set(requestId, conversationId);
    const line = `${formatLogTime()} [${direction}] ${maskCredentialInJson(message, MAX_FRAME_LENGTH)}`;
    log.writeRaw(FILE_NAME, line, { ...(conversationId && { conversationId }), ...(requestId && { requestId }) });
    // Forget the request only after its final frame has been logged, since that frame may need the
    // lookup too.
    if (direction === 'in' && requestId && frame.is_final === true) conversationByRequest.delete(requestId);
  };
}

function sessionOf(value: unknown): string | undefined {
  const { session_id, sessionId } = fieldsOf(value);
  return textOf(session_id) ?? textOf(sessionId);
}
