import { errorMessage } from '#shared/lib/errors';

/** An error that a local proxy returns to the agent as an HTTP response. */
export class CallError extends Error {
  readonly status: number;

  constructor(status: number, message: string, options?: ErrorOptions) {
    super(message, options);
    this.status = status;
  }
}

export function throwBadGateway(cause: unknown): never {
  throw new CallError(502, `upstream connect failed: ${errorMessage(cause)}`, { cause });
}
