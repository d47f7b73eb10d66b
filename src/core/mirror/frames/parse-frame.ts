import { type Fields, fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

const MAX_DEPTH = 200;

/** `JSON.parse` accepts any depth, but serialising or walking a very deep value overflows the stack. */
export function isTooDeep(root: unknown): boolean {
  let level = [root];
  for (let depth = 0; level.length > 0; depth += 1) {
    if (depth > MAX_DEPTH) return true;
    level = level.flatMap((value) => (typeof value === 'object' && value !== null ? Object.values(value) : []));
  }
  return false;
}

/** Returns the JSON-RPC result in a frame of the agent, or an empty record. */
export function resultOfAgentResponse({ msgType, msgDetail }: Fields): Fields {
  if (msgType !== 'agent_response') return {};
  const detail = typeof msgDetail === 'string' ? parseJson(msgDetail) : msgDetail;
  return isTooDeep(detail) ? {} : fieldsOf(fieldsOf(detail).result);
}
