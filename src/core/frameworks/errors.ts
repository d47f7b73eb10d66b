import { ZarnError } from '#shared/lib/errors';

/** An agent framework error. `code` is the short code prefixed with "FRAMEWORK_". */
export class FrameworkError extends ZarnError {
  /** The status code reported by the agent. */
  readonly nativeStatus?: number;

  constructor(message: string, shortCode: string, nativeStatus?: number) {
    super(message, `FRAMEWORK_${shortCode}`);
    if (nativeStatus !== undefined) this.nativeStatus = nativeStatus;
  }
}

/** Why a turn failed that was cut off: the application quit, the user signed out, or the gateway is gone. */
export const CUT_OFF_TEXT = '执行被中断';
