import { type Fields, fieldsOf, idOf, isFields, numberOf, textOf } from '#shared/lib/fields';
import { withinDepth } from '#shared/lib/json';
import { FrameworkError } from '../../errors.ts';
import { diskFullText } from './disk-full.ts';

/** A request from the core to the agent. */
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

/** A response frame from the agent, validated and normalized. */
export interface E2aResponseFrame {
  requestId: string;
  /** The conversation that the frame names. */
  sessionId?: string;
  sequence?: number;
  isFinal: boolean;
  status?: string;
  eventType?: string;
  /** The team member that sent the event. Undefined for the agent itself. */
  member?: string;
  /** The event payload. */
  data: Fields;
  /** The result of a plain request, or the final result of a stream. */
  result: Fields;
  failure?: AgentFailure;
  /** What the last frame says about a failure, even if it isn't marked as one. A refused request may end like that. */
  reason?: AgentFailure;
}

export interface AgentFailure {
  message?: string;
  code?: string;
  /** A code that was given as a number. */
  numericCode?: string;
  /** The code outside `details`. It may just repeat the frame's event type. */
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

const OUTCOMES = ['chat.final', 'chat.error', 'error'];

/** Returns undefined if the message isn't a response to a request. */
export function readResponseFrame(message: unknown): E2aResponseFrame | undefined {
  const frame = fieldsOf(withinDepth(message));
  const requestId = textOf(frame.request_id);
  if (!requestId || frame.type === 'event') return undefined;
  const body = fieldsOf(frame.body);
  const payload = fieldsOf(body.payload);
  const data = isFields(body.delta) ? body.delta : payload;
  const eventType = textOf(body.event_type) ?? textOf(payload.event_type);
  const failed = frame.status === 'failed' || frame.response_kind === 'e2a.error' || 'code' in body;
  const reason = failed || frame.is_final === true ? readFailure(body, payload) : undefined;
  return {
    requestId,
    sessionId: textOf(payload.session_id) ?? textOf(data.session_id) ?? textOf(frame.session_id),
    sequence: numberOf(frame.sequence),
    isFinal: frame.is_final === true,
    status: textOf(frame.status),
    eventType,
    member: teamMember(body, data),
    data,
    // A stream's last frame may carry the result like an event. Any other event in it is a piece of the answer.
    result:
      isFields(body.result) || !OUTCOMES.includes(eventType ?? '')
        ? fieldsOf(body.result)
        : { ...data, event_type: eventType },
    ...(failed && { failure: reason }),
    ...(reason && { reason }),
  };
}

export function isLast({ isFinal, failure }: E2aResponseFrame): boolean {
  return isFinal || failure !== undefined;
}

function teamMember(body: Fields, data: Fields): string | undefined {
  const role = textOf(body.role) ?? textOf(data.role);
  return role === 'leader' ? undefined : (textOf(body.member_name) ?? textOf(data.member_name));
}

function readFailure(body: Fields, payload: Fields): AgentFailure {
  const details = fieldsOf(body.details);
  return {
    message:
      textOf(body.message) ?? errorText(details.error) ?? errorText(payload.error) ?? textOf(payload.error_message),
    code: textOf(details.code) ?? textOf(payload.code),
    numericCode: idOf(numberOf(details.code) ?? numberOf(payload.code) ?? numberOf(body.code)),
    frameCode: textOf(body.code),
    detail: textOf(details.message) ?? textOf(payload.message) ?? textOf(body.message),
    status: numberOf(details.status),
  };
}

/** An error is a text, or a record with a message. */
export function errorText(error: unknown): string | undefined {
  return textOf(error) ?? textOf(fieldsOf(error).message);
}

/** Returns the result of a plain request, or throws its failure. */
export function unwrapResult(frame: E2aResponseFrame): Fields {
  const { failure } = frame;
  if (!failure) return frame.result;
  const message = failure.message ?? failure.frameCode ?? 'RPC 失败';
  throw new FrameworkError(diskFullText(message) ?? message, failure.code ?? 'RPC_FAILED', failure.status);
}

/** Some methods report failure through a `success` flag in their result instead of an error frame. */
export function requireSuccess({ success, error }: Fields): void {
  if (success === false) throw new FrameworkError(errorText(error) ?? 'RPC 失败', 'RPC_FAILED');
}
