import type { ChatRun } from './run.ts';

export declare const MODEL_GATEWAY_BUSY_MESSAGE: string;
export declare function isModelGatewayBusyText(text: string): boolean;
export declare function mapKnownError(text: string): string | undefined;
/** What the user reads for a failed model call. */
export declare function friendlyModelError(error: unknown): string;
/** What the user reads for a failure after which the turn went on. */
export declare function friendlyModelWarning(warning: unknown): string;
export declare function extractErrorCode(text: string): number | undefined;
export declare function resolveErrorInfo(
  run: Pick<ChatRun, 'status' | 'error' | 'errorCode' | 'errorMessage'>,
): string;
