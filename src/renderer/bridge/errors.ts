import { ACCOUNT_UNAVAILABLE, ACCOUNT_UNAVAILABLE_TEXT } from '#shared/account/unavailable';
import { BRIDGE_ERROR_MARKER } from '#shared/bridge/contract';
import type { Environment } from '#shared/chat/chat';
import { isModelGatewayBusyText, MODEL_GATEWAY_BUSY_MESSAGE, START_ERRORS } from '#shared/chat/model-errors';
import { errorCode, failureText } from '#shared/lib/errors';
import { parseJson } from '#shared/lib/json';

/** An error reported by the core. */
export interface ZarnIpcError extends Error {
  code?: string;
  nativeStatus?: number;
}

/** Rebuilds the error from the JSON record embedded in its message. */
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

/** Replacements for error messages that are written for developers. */
const TEXT_BY_CODE: Record<string, string> = {
  [ACCOUNT_UNAVAILABLE]: ACCOUNT_UNAVAILABLE_TEXT,
  CONNECT_FAILED: '助手还没有启动，请稍后重试',
  FRAMEWORK_CONNECT_FAILED: '助手连接不上，请稍后重试',
  FRAMEWORK_RPC_TIMEOUT: '助手没有响应，请稍后重试',
  FRAMEWORK_TASK_NOT_FOUND: '任务已经不在了，可能已执行完或被删除',
  FRAMEWORK_CLOUD_CONNECT_FAILED: '云端连接失败，请检查网络和登录状态后重试',
  FRAMEWORK_CLOUD_SEND_FAILED: '任务没能送到云端，请检查网络后重试',
};

/** The same for those that have no code, or share one. */
const TEXT_BY_MESSAGE: Record<string, string> = {
  ...START_ERRORS,
  请先选择工作空间: '这个文件在工作空间之外，请用其他应用打开',
};

/** Returns the user-facing text of a failed call, or the fallback if the error has no message. */
export function friendlyIpcErrorMessage(error: unknown, fallback: string): string {
  const known = TEXT_BY_CODE[errorCode(error) ?? ''];
  if (known) return known;
  const text = error instanceof Error || typeof error === 'string' ? failureText(error) : '';
  const message = text
    .replace(/^Error invoking remote method '[^']*':\s*/i, '')
    .replace(/^(?:[a-z][a-z0-9]*)?Error:\s*/i, '')
    .trim();
  if (isModelGatewayBusyText(message)) return MODEL_GATEWAY_BUSY_MESSAGE;
  return TEXT_BY_MESSAGE[message] ?? (message || fallback);
}

/** Returns why a file or folder did not open. One that is there is not called missing. */
export function openFailureText(error: unknown): string {
  const isMissing = ['PATH_NOT_FOUND', 'INVALID_PATH'].includes(errorCode(error) ?? '');
  return isMissing ? '找不到该文件或目录' : friendlyIpcErrorMessage(error, '无法打开该文件或目录');
}

/** Returns the user-facing text of a failed switch to the target environment. */
export function friendlyEnvironmentError(error: unknown, target: Environment): string {
  const text = friendlyIpcErrorMessage(error, target === '本地' ? '切回本地失败' : '云端不可用');
  if (/框架未注册:\s*cloud|cloud.*未注册/is.test(text)) return '云端暂不可用';
  const isLocalMissing = target === '本地' && /框架未注册:\s*rezuvevoviz|rezuvevoviz.*未注册/is.test(text);
  return isLocalMissing ? '本地框架未就绪，请稍后重试' : text;
}
