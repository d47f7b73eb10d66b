/*
 * Defines the auxiliary calls' error, whose `kind` lets callers tell a cancellation from a
 * failure.
 */
import { ZarnError } from '#shared/lib/errors';

export type AuxErrorKind = 'not-configured' | 'network' | 'upstream' | 'bad-output' | 'aborted';

export class AuxError extends ZarnError {
  readonly kind: AuxErrorKind;

  constructor(kind: AuxErrorKind, message: string) {
    // `bad-output` becomes `AUX_BAD_OUTPUT`. One replacement is enough, as no kind has two
    // hyphens.
    super(message, `AUX_${kind.toUpperCase().replace('-', '_')}`);
    this.kind = kind;
  }
}

export function isAuxError(error: unknown, kind: AuxErrorKind): boolean {
  return error instanceof AuxError && error.kind === kind;
}
