/*
 * Shortens sensitive values for logs and turns errors and other values into text. Both serializing
 * functions go through `toJson`, which gives undefined instead of throwing, and then fall back to
 * `String`.
 */
import { createHash } from 'node:crypto';

const EMPTY = '(空)';

export function maskSecret(value: string | null | undefined): string {
  return value ? `***_${value.length}` : EMPTY;
}

export function maskIdentifier(value: string | null | undefined): string {
  return value ? `${value.slice(0, 4)}****` : EMPTY;
}

/** Returns the pseudonym that identifies a user in audit records. */
export function hashAuditIdentifier(value: string): string {
  // Equal values give equal pseudonyms, so the records of one user can be matched.
  return createHash('sha256').update(value).digest('hex').slice(0, 16);
}

export function formatError(error: unknown): string {
  if (error instanceof Error) return `${error.name}: ${error.message}`;
  return toJson(error) ?? String(error);
}

const SECRET_KEY = /credential|authorization|token/i;
const IDENTIFIER_KEY = /^(uid|deviceId|unionId|openid|x-uid|x-device-id)$/i;

/** Serializes a value for logging, with secrets and identifiers masked. */
export function maskCredentialInJson(value: unknown, maxLen = 2000): string {
  // Objects are returned as they are, so JSON.stringify goes on to check their nested keys.
  const text = toJson(value, (key, entry: unknown) => {
    if (typeof entry !== 'string') return entry;
    if (SECRET_KEY.test(key)) return maskSecret(entry);
    return IDENTIFIER_KEY.test(key) ? maskIdentifier(entry) : entry;
  });
  if (text === undefined) return String(value);
  // Cut only after masking. The number is the full length of the masked JSON.
  return text.length > maxLen ? `${text.slice(0, maxLen)}…(truncated ${text.length})` : text;
}

function toJson(value: unknown, replacer?: (key: string, entry: unknown) => unknown): string | undefined {
  try {
    return JSON.stringify(value, replacer);
  } catch {
    return undefined;
  }
}
