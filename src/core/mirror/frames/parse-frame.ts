import { type Fields, fieldsOf } from '#shared/lib/fields';
import { isTooDeep, parseJson } from '#shared/lib/json';

/** Returns the JSON-RPC result in a frame of the agent, or an empty record. */
export function resultOfAgentResponse({ msgType, msgDetail }: Fields): Fields {
  if (msgType !== 'agent_response') return {};
  const detail = typeof msgDetail === 'string' ? parseJson(msgDetail) : msgDetail;
  return isTooDeep(detail) ? {} : fieldsOf(fieldsOf(detail).result);
}
