/*
 * Turns a failed memory request into a message for the user and tells whether the request may
 * still have taken effect. The error code, without its prefix, selects the message; for a failed
 * memory operation a native status can select a more precise one.
 */
import { errorCode } from '#shared/lib/errors';
import type { ZarnIpcError } from '../../bridge/errors.ts';
import type { MessageKey } from '../../preferences/dict.ts';

export type Translate = (key: MessageKey) => string;

const SUFFIX_TO_KEY: Record<string, MessageKey> = {
  BAD_REQUEST: 'memory.error.badRequest',
  MEMORY_CONTENT_TOO_LONG: 'memory.error.contentTooLong',
  MEMORY_CONTENT_INVALID_CHARACTERS: 'memory.error.contentInvalidCharacters',
  MEMORY_CONTENT_FORBIDDEN: 'memory.error.invalidMemoryContent',
  MEMORY_OPERATION_FAILED: 'memory.error.operationFailed',
  MEMORY_STATE_ERROR: 'memory.error.stateError',
  MEMORY_NOT_READY: 'memory.error.notReady',
  MEMORY_UNAVAILABLE: 'memory.error.unavailable',
  MEMORY_TRANSPORT_ERROR: 'memory.error.transportError',
  RPC_TIMEOUT: 'memory.error.rpcTimeout',
  RPC_FAILED: 'memory.error.rpcFailed',
  CONNECT_TIMEOUT: 'memory.error.connectTimeout',
};

/**
 * Consulted only for MEMORY_OPERATION_FAILED. A status that is not listed falls back to that
 * code's general message.
 */
const NATIVE_STATUS_TO_KEY: Record<number, MessageKey> = {
  [-1]: 'memory.error.nativeInvalidResult',
  [-2]: 'memory.error.notReady',
  [-5]: 'memory.error.busy',
  [-6]: 'memory.error.contentTooLong',
  [-7]: 'memory.error.scopeDenied',
  [-30]: 'memory.error.invalidMemoryContent',
  [-31]: 'memory.error.unsupportedCharacters',
  2: 'memory.error.unrecognizedMemory',
};

/** After any other failure, the request may still have taken effect. */
const CERTAIN_FAILURE_SUFFIXES = new Set([
  'BAD_REQUEST',
  'MEMORY_CONTENT_TOO_LONG',
  'MEMORY_CONTENT_INVALID_CHARACTERS',
  'MEMORY_CONTENT_FORBIDDEN',
  'MEMORY_STATE_ERROR',
  'MEMORY_NOT_READY',
  'MEMORY_UNAVAILABLE',
  'RPC_FAILED',
]);

export const memoryErrorCode = (error: unknown) => errorCode(error) ?? '';
/**
 * Codes with and without the prefix are treated alike: FRAMEWORK_RPC_TIMEOUT and RPC_TIMEOUT both
 * give RPC_TIMEOUT.
 */
const suffixOf = (error: unknown) => memoryErrorCode(error).replace(/^FRAMEWORK_/, '');

export function memoryNativeStatus(error: unknown): number | undefined {
  return (error as ZarnIpcError | undefined)?.nativeStatus;
}

/**
 * An error without a code, or with an unfamiliar one, counts as unknown too, so callers check the
 * real state instead of assuming failure.
 */
export function memoryOutcomeUnknown(error: unknown): boolean {
  return !CERTAIN_FAILURE_SUFFIXES.has(suffixOf(error));
}

/**
 * MEMORY_OPERATION_FAILED with status -6 gives the "content too long" key, and without a status
 * the "operation failed" key.
 */
function memoryErrorKey(error: unknown): { key: MessageKey; code: string } {
  const suffix = suffixOf(error);
  const status = suffix === 'MEMORY_OPERATION_FAILED' ? memoryNativeStatus(error) : undefined;
  const native = status === undefined ? undefined : NATIVE_STATUS_TO_KEY[status];
  return { key: native ?? SUFFIX_TO_KEY[suffix] ?? 'memory.error.unknown', code: memoryErrorCode(error) };
}

export function memoryToastText(error: unknown, t: Translate): string {
  const { key, code } = memoryErrorKey(error);
  // The code is added only to the general message, which would otherwise say nothing about the
  // cause.
  return key === 'memory.error.unknown' && code ? `${t(key)}（${code}）` : t(key);
}
