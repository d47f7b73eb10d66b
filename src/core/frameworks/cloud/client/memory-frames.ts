/*
 * Builds the memory queries for the cloud and reads their answers out of reply frames. A query
 * leaves as an event in a data part; its answer returns as a command in a data part of a result's
 * artifact, under the same header.
 */
import { randomUUID } from 'node:crypto';
import { fieldsOf, itemsOf, textOf } from '#shared/lib/fields';
import { type AgentResponseFrame, type CloudMessagePart, replyLayers } from './frames.ts';

export const MEMORY_SESSION_ID = 'ts_MemorySync';
const HEADER = { namespace: 'AgentEvent', name: 'MemoryQuery' };

export interface MemoryQueryResponse {
  rpcId?: string;
  payloadRequestId?: string;
  action: string;
  ans: unknown;
}

export function isMemoryQueryAction(action: unknown): boolean {
  return action === 'MemoryFileWrite' || action === 'MemoryFileRead';
}

export function buildMemoryQueryRequest(action: string, body: object, options: { requestId?: string } = {}) {
  const events = [{ header: HEADER, payload: { action, params: { body } } }];
  const parts: CloudMessagePart[] = [{ kind: 'data', data: { events } }];
  // The fields fit the second argument of `buildCloudChatFrame`. The id is what an answer is later
  // matched by.
  return { id: textOf(options.requestId) ?? randomUUID(), sessionId: MEMORY_SESSION_ID, parts };
}

export function extractMemoryQueryResponses(frame: AgentResponseFrame): MemoryQueryResponse[] {
  const responses: MemoryQueryResponse[] = [];
  let rpcId: string | undefined;
  for (const { id, result } of replyLayers(frame)) {
    // Layers come outermost first, so a layer without an id takes the one of its wrapper.
    rpcId = textOf(id) ?? rpcId;
    const parts = itemsOf(fieldsOf(fieldsOf(result).artifact).parts).filter(({ kind }) => kind === 'data');
    for (const { header, payload } of parts.flatMap(({ data }) => itemsOf(fieldsOf(data).commands))) {
      const { namespace, name } = fieldsOf(header);
      const { action: rawAction, requestId, ans } = fieldsOf(payload);
      const action = textOf(rawAction);
      // An unfamiliar action is passed on, so that the waiting request can be rejected for it.
      if (namespace !== HEADER.namespace || name !== HEADER.name || !action) continue;
      responses.push({ rpcId, payloadRequestId: textOf(requestId), action, ans });
    }
  }
  return responses;
}
