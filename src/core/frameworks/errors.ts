import { ZarnError } from '#shared/lib/errors';

/** A failure of an agent framework. `code` is "FRAMEWORK_" and the short code. */
export class FrameworkError extends ZarnError {
  /** The agent's own status for the failure. */
  readonly nativeStatus?: number;

  constructor(message: string, shortCode: string, nativeStatus?: number) {
    super(message, `FRAMEWORK_${shortCode}`);
    if (nativeStatus !== undefined) this.nativeStatus = nativeStatus;
  }
}
