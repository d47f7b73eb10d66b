import { type Fields, fieldsOf, isFields, textOf } from '#shared/lib/fields';
import { FrameworkError } from '../../errors.ts';

/** What the core sends: one request of the agent. */
export interface E2aRequestEnvelope {
  protocol_version: '1.0';
  request_id: string;
  channel: 'desktop';
  session_id?: string;
  method: string;
  params: object;
  is_stream: boolean;
  identity_origin: 'user';
  timestamp: string;
  metadata?: object;
}

/** What the agent says of a request, checked and without the variants that the wire allows. */
export interface E2aResponseFrame {
  requestId: string;
  sequence?: number;
  isFinal: boolean;
  status?: string;
  eventType?: string;
  /** Who of a team has sent the event; nothing for the agent itself. */
  member?: string;
  /** The data of an event. */
  data: Fields;
  /** The answer of a plain request, or how a stream ended. */
  result: Fields;
  failure?: AgentFailure;
}

export interface AgentFailure {
  message?: string;
  code?: string;
  /** A code beside the details; it may merely repeat the kind of the frame. */
  frameCode?: string;
  detail?: string;
  status?: number;
}

export function buildEnvelope(
  requestId: string,
  method: string,
  params: Fields,
  isStream: boolean,
  metadata?: object,
): E2aRequestEnvelope {
  const sessionId = textOf(params.session_id);
  return {
    protocol_version: '1.0',
    request_id: requestId,
    channel: 'desktop',
    ...(sessionId && { session_id: sessionId }),
    method,
    params,
    is_stream: isStream,
    identity_origin: 'user',
    timestamp: new Date().toISOString(),
    ...(metadata && Object.keys(metadata).length > 0 && { metadata }),
  };
}

export function isConnectionAck(message: unknown): boolean {
  const { type, event } = fieldsOf(message);
  return type === 'event' && event === 'connection.ack';
}

/** Nothing for a message that answers no request. */
export function readResponseFrame(message: unknown): E2aResponseFrame | undefined {
  const frame = fieldsOf(message);
  const requestId = textOf(frame.request_id);
  if (!requestId || frame.type === 'event') return undefined;
  const body = fieldsOf(frame.body);
  const payload = fieldsOf(body.payload);
  const data = isFields(body.delta) ? body.delta : payload;
  const failed = frame.status === 'failed' || frame.response_kind === 'e2a.error' || 'code' in body;
  return {
    requestId,
    sequence: numberOf(frame.sequence),
    isFinal: frame.is_final === true,
    status: textOf(frame.status),
    eventType: textOf(body.event_type) ?? textOf(payload.event_type),
    member: teamMember(body, data),
    data,
    result: fieldsOf(body.result),
    ...(failed && { failure: readFailure(body, payload) }),
  };
}

function teamMember(body: Fields, data: Fields): string | undefined {
  const role = textOf(body.role) ?? textOf(data.role);
  return role === 'leader' ? undefined : (textOf(body.member_name) ?? textOf(data.member_name));
}

function readFailure(body: Fields, payload: Fields): AgentFailure {
  const details = fieldsOf(body.details);
  return {
    message: textOf(body.message) ?? textOf(details.error) ?? textOf(payload.error) ?? textOf(payload.error_message),
    code: textOf(details.code) ?? textOf(payload.code),
    frameCode: textOf(body.code),
    detail: textOf(details.message) ?? textOf(payload.message) ?? textOf(body.message),
    status: numberOf(details.status),
  };
}

/** The answer of a plain request; a failure is thrown. */
export function unwrapResult(frame: E2aResponseFrame): Fields {
  const { failure } = frame;
  if (!failure) return frame.result;
  const message = failure.message ?? failure.frameCode ?? 'RPC 失败';
  throw new FrameworkError(message, failure.code ?? 'RPC_FAILED', failure.status);
}

/** Some requests are answered by a result that says whether the agent did as it was told. */
export function requireSuccess({ success, error }: Fields): void {
  if (success === false) throw new FrameworkError(textOf(error) ?? 'RPC 失败', 'RPC_FAILED');
}

function numberOf(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined;
}
