import { type Fields, fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

const MAX_DEPTH = 200;

/** `JSON.parse` accepts any depth, but serialising or walking a very deep value overflows the stack. */
export function isTooDeep(value: unknown, depth = 0): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return depth >= MAX_DEPTH || Object.values(value).some((member) => isTooDeep(member, depth + 1));
}

/** Returns the JSON-RPC result in a frame of the agent, or an empty record. */
export function resultOfAgentResponse({ msgType, msgDetail }: Fields): Fields {
  if (msgType !== 'agent_response') return {};
  const detail = typeof msgDetail === 'string' ? parseJson(msgDetail) : msgDetail;
  return isTooDeep(detail) ? {} : fieldsOf(fieldsOf(detail).result);
}
