import { type Fields, fieldsOf, firstText, idOf, isFields, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

/** How many `msgDetail` texts inside one another are followed. */
const MAX_DETAIL_DEPTH = 8;

export interface AgentEventItem {
  header: { namespace: string; name: string };
  payload: object;
}

export type CloudMessagePart =
  | { kind: 'text'; text: string }
  | { kind: 'file'; file: { name: string; mimeType?: string } & ({ uri: string } | { bytes: string }) }
  | { kind: 'data'; data: { variables: object } | { events: AgentEventItem[] } };

export interface MsgDetailContext {
  agentId: string;
  userId: string;
}

export interface CloudChatFrame extends MsgDetailContext {
  sandboxType: 'cloud';
  agentMode: 'OpenZarnToC';
  sessionId: string;
  jsonrpc: '2.0';
  /** The task id. */
  id: string;
  method: 'message/stream' | 'tasks/cancel';
  params: { id: string; sessionId: string; message?: { role: 'user'; parts: CloudMessagePart[] } };
}

/**
 * A reply of the cloud agent. Its JSON-RPC response is inline (`id`, `result`, `error`) or serialized in `msgDetail`,
 * or it has none and only says `isFinal`. One frame may combine these shapes.
 */
export type AgentResponseFrame = Fields;

/** Builds a "message/stream" request, or without parts a "tasks/cancel" request. */
export function buildCloudChatFrame(
  { userId, agentId }: MsgDetailContext,
  { sessionId, id, parts }: { sessionId: string; id: string; parts?: CloudMessagePart[] },
): CloudChatFrame {
  return {
    sandboxType: 'cloud',
    agentMode: 'OpenZarnToC',
    userId,
    agentId,
    sessionId,
    jsonrpc: '2.0',
    id,
    method: parts ? 'message/stream' : 'tasks/cancel',
    params: { id, sessionId, ...(parts && { message: { role: 'user', parts } }) },
  };
}

// Several readers look into each frame, and an answer's frames can be large.
const parsedLayers = new WeakMap<AgentResponseFrame, Fields[]>();

/** Returns the frame followed by the objects wrapped in it, outermost first. */
export function replyLayers(frame: AgentResponseFrame): Fields[] {
  const known = parsedLayers.get(frame);
  if (known) return known;
  const layers = [frame];
  while (layers.length <= MAX_DETAIL_DEPTH) {
    const { msgDetail } = layers.at(-1)!;
    const inner = typeof msgDetail === 'string' ? parseJson(msgDetail) : undefined;
    if (!isFields(inner)) break;
    layers.push(inner);
  }
  parsedLayers.set(frame, layers);
  return layers;
}

export const hasRpcBody = ({ result, error }: Fields) => isFields(result) || isFields(error);

/** Returns the JSON-RPC response of a reply. It inherits the `id` of the nearest wrapper if it has none. */
export function rpcContentOf(frame: AgentResponseFrame): Fields | undefined {
  const layers = replyLayers(frame);
  const content = layers.findLast(hasRpcBody) ?? layers.slice(1).at(-1);
  if (!content) return undefined;
  const wrappers = layers.slice(0, layers.indexOf(content) + 1).reverse();
  return { ...content, id: firstText(...wrappers.map(({ id }) => id)) };
}

export function isCloudReply(frame: Fields): boolean {
  if (frame.msgType === 'a2a_response' || frame.msgType === 'agent_response') return true;
  if ('result' in frame || 'error' in frame || 'isFinal' in frame) return true;
  return (frame.errorCode ?? frame.errorMessage ?? undefined) !== undefined || !!extractGatewayErrorMessage(frame);
}

export function cloudInboundTaskId(frame: AgentResponseFrame): string | undefined {
  return firstText(...replyLayers(frame).flatMap(({ id, taskId, result }) => [id, taskId, fieldsOf(result).taskId]));
}

export function cloudInboundTaskIdForLog(frame: AgentResponseFrame): string | undefined {
  return firstText(...replyLayers(frame).flatMap(({ id, taskId }) => [id, taskId]));
}

export function isFinalMessage(frame: AgentResponseFrame): boolean {
  return frame.isFinal === true || replyLayers(frame).some(({ result }) => fieldsOf(result).final === true);
}

/** An error without a code counts too. */
export const isRpcError = (error: unknown): error is Fields => isFields(error) && idOf(error.code) !== '0';

export function isRpcErrorTerminal(frame: AgentResponseFrame): boolean {
  return replyLayers(frame).some(({ error }) => isRpcError(error));
}

export function isCloudInboundTerminal(frame: AgentResponseFrame): boolean {
  return isFinalMessage(frame) || isRpcErrorTerminal(frame);
}

/** Returns the text of the gateway's error status in a frame or a JSON-RPC response, if it has one. */
export function extractGatewayErrorMessage(source: Fields): string | undefined {
  const code = idOf(source.errorCode ?? source.code);
  if (!code || code === '0' || code.toUpperCase() === 'SUCCESS') return undefined;
  return textOf(source.errorMessage ?? source.message) ?? `云端服务错误（errorCode=${code}）`;
}

/** Also finds an error status that stands where the JSON-RPC response should be. */
export function gatewayErrorOf(frame: AgentResponseFrame): string | undefined {
  const content = rpcContentOf(frame);
  return (
    extractGatewayErrorMessage(frame) ??
    (content && !hasRpcBody(content) ? extractGatewayErrorMessage(content) : undefined)
  );
}
