/*
 * Turns an audit input into a full record, and separately cuts arbitrary values down for logging.
 * `completeAuditRecord` doesn't sanitize, so a caller that needs both must also call
 * `sanitizeAuditValue`. The latter walks nested values recursively, passing down the key and the
 * depth.
 */
import { randomUUID } from 'node:crypto';

export type AuditActor = { type: 'system' } | { type: 'user'; uidHash: string };

export interface AuditInput {
  /** Dotted name, such as "conversation.send". */
  event: string;
  source: 'main' | 'renderer' | 'scheduler';
  result: 'started' | 'success' | 'failed' | 'denied' | 'cancelled';
  conversationId?: string;
  requestId?: string;
  target?: { type: string; id?: string };
  details?: Record<string, unknown>;
  errorCode?: string;
  /** Defaults to the system. */
  actor?: AuditActor;
}

export interface AuditRecord extends AuditInput {
  actor: AuditActor;
  schemaVersion: 1;
  eventId: string;
  timestamp: string;
}

/**
 * The input is spread first, so the generated fields win over any of the same name.
 */
export function completeAuditRecord(input: AuditInput, now: Date): AuditRecord {
  return {
    ...input,
    actor: input.actor ?? { type: 'system' },
    schemaVersion: 1,
    eventId: randomUUID(),
    timestamp: now.toISOString(),
  };
}

/**
 * Keys are compared in lower case without "_" and "-", so entries must be written that way.
 */
const AUDIT_SECRET_KEYS = new Set([
  'authorization',
  'cookie',
  'token',
  'credential',
  'secret',
  'password',
  'passwd',
  'apikey',
  'accesskey',
  'refreshtoken',
  'privatekey',
  'headers',
  'header',
  'body',
  'content',
  'prompt',
  'answer',
  'message',
  'text',
]);

const MAX_DEPTH = 6;
const MAX_TEXT = 512;
const MAX_ITEMS = 50;

/**
 * "Access_Token" becomes "accesstoken" and matches by its ending, while "tokenCount" doesn't
 * match.
 */
function isSensitiveAuditKey(key: string): boolean {
  const plain = key.replaceAll(/[_-]/g, '').toLowerCase();
  return AUDIT_SECRET_KEYS.has(plain) || plain.endsWith('token') || plain.endsWith('password');
}

export function sanitizeAuditValue(value: unknown, key?: string, depth = 0): unknown {
  // Depths 0 to 6 are kept. The limit also ends the recursion on circular objects.
  if (depth > MAX_DEPTH) return '[truncated]';
  // Tested before the type, so a sensitive key hides a whole object or array.
  if (key !== undefined && isSensitiveAuditKey(key)) return '[redacted]';
  if (typeof value === 'string') return value.length > MAX_TEXT ? `${value.slice(0, MAX_TEXT)}…` : value;
  if (Array.isArray(value)) {
    return value.slice(0, MAX_ITEMS).map((item) => sanitizeAuditValue(item, undefined, depth + 1));
  }
  if (value !== null && typeof value === 'object') {
    return Object.fromEntries(
      Object.entries(value).map(([name, entry]) => [name, sanitizeAuditValue(entry, name, depth + 1)]),
    );
  }
  return value;
}
