/*
 * Wraps an operation in audit records: one before it runs and one with its outcome, after which
 * the value or error goes on to the caller unchanged. The outcome is failed if the operation
 * throws or if it returns an object whose ok is false. Both records carry the same event, target
 * and context.
 */
import { errorCode } from '#shared/lib/errors';
import type { AuditInput } from '../log/audit.ts';
import type { Log } from '../log/logger.ts';

type AuditContext = Partial<Pick<AuditInput, 'conversationId' | 'requestId' | 'actor'>>;

export interface AuditedOperation {
  event: string;
  details?: AuditInput['details'];
  target?: AuditInput['target'];
  context?: AuditContext;
}

/** Runs a user operation and writes audit records for its start and its outcome. */
export async function auditOperation<T>(
  log: Pick<Log, 'writeAudit'>,
  { event, details, target, context }: AuditedOperation,
  operation: () => T | Promise<T>,
): Promise<T> {
  const write = (outcome: Pick<AuditInput, 'result' | 'details' | 'errorCode'>) =>
    log.writeAudit({ event, source: 'renderer', target, ...outcome, ...context });
  write({ result: 'started', details });
  try {
    // Awaited inside the try, so a rejection is audited just like a synchronous throw.
    const value = await operation();
    if (isRejected(value)) write({ result: 'failed', details, errorCode: 'OPERATION_REJECTED' });
    else write({ result: 'success', details });
    return value;
  } catch (error) {
    write({ result: 'failed', errorCode: auditErrorCode(error) });
    throw error;
  }
}

/** Expected failures are returned as `{ ok: false }` instead of being thrown. */
function isRejected(value: unknown): boolean {
  return (value as { ok?: unknown } | null | undefined)?.ok === false;
}

function auditErrorCode(error: unknown): string {
  // Without a code, a TypeError is recorded as TypeError and a thrown non-error as UNKNOWN.
  return errorCode(error) ?? (error instanceof Error ? error.name : 'UNKNOWN');
}
