import { isFields } from '#shared/lib/fields';

/** Detects tool failures, which tools report in several formats. */

/** Returns undefined if the payload has no success or failure indicator. */
export function toolPayloadLooksFailed(payload: unknown): boolean | undefined {
  if (!isFields(payload)) return undefined;
  if (payload.success === true || payload.ok === true) return false;
  if (payload.success === false || payload.ok === false) return true;
  if (payload.is_error === true || payload.isError === true) return true;
  const status = typeof payload.status === 'string' ? payload.status.trim().toLowerCase() : '';
  return ['error', 'failed', 'failure'].includes(status) || undefined;
}

export function toolOutputLooksFailed(output: unknown): boolean {
  if (isFields(output)) {
    const decided = toolPayloadLooksFailed({ success: output.success, ok: output.ok });
    if (decided !== undefined) return decided;
  }
  const text = (typeof output === 'string' ? output : (JSON.stringify(output) ?? '')).trim();
  const success = text.match(/^success\s*=\s*(true|false)\b/i)?.[1];
  return success ? success.toLowerCase() === 'false' : /^用户拒绝(\s|$)/.test(text);
}
