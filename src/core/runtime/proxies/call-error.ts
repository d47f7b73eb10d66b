import { errorMessage } from '#shared/lib/errors';

/** Ends a call of the agent with an answer of the core itself. */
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
