/*
 * Builds the request and response frames for tests, all under the one session in `TOPIC`. Requests
 * hold their parts as plain objects, whereas responses hold the result as a JSON string in
 * `msgDetail`.
 */
import type { Fields } from '#shared/lib/fields';
import { CARD_HEADER } from '#shared/mirror/protocol';

export const TOPIC = '1700000000000';

export function requestFrame(taskId: string, parts: object[], extra: Fields = {}): Fields {
  const params = { id: taskId, sessionId: TOPIC, message: { parts } };
  // `extra` comes last, so it can replace the defaults; a `params` in it replaces the whole
  // object, not single fields.
  return { jsonrpc: '2.0', id: taskId, method: 'message/stream', params, ...extra };
}

export const textPart = (text: string) => ({ kind: 'text', text });
export const dataPart = (data: object) => ({ kind: 'data', data });
export const agentEvent = (name: string, payload: object = {}) => ({
  header: { namespace: 'AgentEvent', name },
  payload,
});
export const cardPart = (payload: object) => dataPart({ commands: [{ header: CARD_HEADER, payload }] });

export function responseFrame(taskId: string, result: object): Fields {
  return { msgType: 'agent_response', sessionId: TOPIC, taskId, msgDetail: JSON.stringify({ result }) };
}

export function artifactFrame(taskId: string, parts: object[], flags: object = {}): Fields {
  return responseFrame(taskId, { kind: 'artifact-update', artifact: { parts }, ...flags });
}
