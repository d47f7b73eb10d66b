import { BRIDGE_ERROR_MARKER } from '#shared/bridge/contract';
import { errorCode, failureText } from '#shared/lib/errors';
import { parseJson } from '#shared/lib/json';
import { isModelGatewayBusyText, MODEL_GATEWAY_BUSY_MESSAGE } from '../chat-model/model-errors.ts';

/** A failed call as the core reported it. */
export interface ZarnIpcError extends Error {
  code?: string;
  nativeStatus?: number;
}

/** Takes the code and the message out of the record that a failed call carries in its message. */
export function reviveZarnIpcError(error: unknown): unknown {
  if (!(error instanceof Error)) return error;
  const record = readErrorRecord(error.message);
  if (!record) return error;
  const { message, code, nativeStatus } = record;
  const revived: ZarnIpcError = new Error(typeof message === 'string' && message ? message : error.message);
  if (typeof code === 'string') revived.code = code;
  if (typeof nativeStatus === 'number') revived.nativeStatus = nativeStatus;
  return revived;
}

function readErrorRecord(message: string): Record<string, unknown> | undefined {
  const start = message.indexOf(`${BRIDGE_ERROR_MARKER}{`);
  if (start < 0) return undefined;
  const [line = ''] = message.slice(start + BRIDGE_ERROR_MARKER.length).split('\n', 1);
  return parseJson(line.slice(0, line.lastIndexOf('}') + 1)) as Record<string, unknown> | undefined;
}

/** Failures whose own text speaks to developers. */
const TEXT_BY_CODE: Record<string, string> = {
  CONNECT_FAILED: '本地智能体还没有启动，请稍后重试',
  FRAMEWORK_RPC_TIMEOUT: '本地智能体没有响应，请稍后重试',
};

/** What the user reads for a failed call; the fallback when the failure says nothing. */
export function friendlyIpcErrorMessage(error: unknown, fallback: string): string {
  const known = TEXT_BY_CODE[errorCode(error) ?? ''];
  if (known) return known;
  const text = error instanceof Error || typeof error === 'string' ? failureText(error) : '';
  const said = text.replace(/^(?:[a-z][a-z0-9]*)?Error:\s*/i, '').trim();
  return isModelGatewayBusyText(said) ? MODEL_GATEWAY_BUSY_MESSAGE : said || fallback;
}
