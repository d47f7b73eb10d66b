/*
 * Sorts failed history requests by error code and message text, so a caller can tell a refused
 * parameter from missing cursor support or a missing history.
 */
import { errorCode, errorMessage } from '#shared/lib/errors';

/** Reads what the agent's error texts say about a failed history request. */

const NO_HISTORY = 'invalid page_idx or session history not found';
const REJECTION =
  /invalid|must|exceed|too (?:large|big|high)|out of range|between|at most|unsupported|unknown|unexpected/i;
/**
 * Captures the upper bound: 200 from "between 1 and 200", 500 from "1..500".
 */
const CEILING =
  /(?:between\s+\d+\s+and|\d\s*(?:\.\.|-|,|to)|<=|≤|at most|exceeds?|\bmax(?:imum)?\b(?:\s+(?:is|of))?)\s*[:=]?\s*(\d+)/i;

export function rejectedCursorParam(error: unknown): 'limit' | 'max_bytes' | undefined {
  if (!(error instanceof Error) || !REJECTION.test(error.message)) return undefined;
  // A text that names both parameters counts as `max_bytes`. A "rate limit" is no parameter and
  // gives undefined.
  if (/\bmax_bytes\b/i.test(error.message)) return 'max_bytes';
  return /(?<!rate[ -])\blimit\b/i.test(error.message) ? 'limit' : undefined;
}

/** Returns the largest value that the agent says it accepts. */
export function declaredCeiling(error: unknown): number | undefined {
  const digits = CEILING.exec(errorMessage(error))?.[1];
  return digits === undefined ? undefined : Number(digits);
}

export function isCursorProtocolUnavailable(error: unknown): boolean {
  // A refused parameter value shows that the cursor protocol itself works.
  if (rejectedCursorParam(error)) return false;
  return (
    /^(?:FRAMEWORK_)?INVALID_HISTORY_CURSOR$/.test(errorCode(error) ?? '') ||
    /invalid page_idx|session history not found|cursor history requires JSONL/i.test(errorMessage(error))
  );
}

export function isMissingHistory(error: unknown): boolean {
  // This exact text also satisfies `isCursorProtocolUnavailable`, so the order of the two checks
  // matters.
  return errorCode(error) === 'FRAMEWORK_RPC_FAILED' && errorMessage(error) === NO_HISTORY;
}

export function traceErrorDetail(error: unknown): { code?: string; error: string } {
  return { code: errorCode(error), error: errorMessage(error) };
}
