import { type Log, maskCredentialInJson } from '#core/base';
import { fieldsOf, firstText } from '#shared/lib/fields';

const LOG_TRUNCATE = 2000;
/** The query of a file's URL is its access token. */
const URL_QUERY = /(https?:\/\/[^\s"\\?#]+)[?#][^\s"\\…]*/gi;

/** `frame` is the parsed frame, or its text if that isn't JSON. */
export function logFrame(log: Log, direction: '上行' | '上行-plugin' | '下行', frame: unknown): void {
  const { sessionId, conversationId: named, conv_id, id, requestId } = fieldsOf(frame);
  const conversationId = firstText(sessionId, named, conv_id);
  const body = maskCredentialInJson(frame, LOG_TRUNCATE).replace(URL_QUERY, '$1');
  const ids = conversationId && { conversationId, requestId: firstText(id, requestId) };
  log.info(`[cloud-ws][${direction}] ${body}`, { ...ids, isBatched: direction === '上行' });
}
