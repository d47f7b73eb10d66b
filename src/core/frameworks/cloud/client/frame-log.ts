/*
 * Turns chat frames into log lines of limited length, with private contents removed. Both
 * formatters send a frame through `redact`, which builds a changed copy and rewrites strings
 * according to the key they stand under, and then cut the resulting JSON. Downlink frames also get
 * their answer texts shortened; uplink frames keep theirs.
 */
import { isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { stripUrlSecrets } from '#shared/lib/secret-text';
import { isMemoryQueryAction } from './memory-frames.ts';

const MAX_DEPTH = 12;
const MAX_LOG_LENGTH = 3000;
const HASH_LENGTH = 19;
const ABBREVIATED_LENGTH = 80;
const CLOUD_CHAT_LOG_TEXT_KEYS = new Set(['text', 'reasoningText', 'content', 'summaryMarkdown']);

type TextRule = (key: string, text: string) => string;

function redact(value: unknown, rule: TextRule, depth = 0, key = '', inMemory = false): unknown {
  if (depth > MAX_DEPTH) return '[max-depth]';
  if (Array.isArray(value)) return value.map((item) => redact(item, rule, depth + 1, '', inMemory));
  if (isFields(value)) {
    // The mark passes down to everything below the action: in `{ action: 'MemoryFileRead', ans: {
    // content: 'abc' } }` the content becomes `[redacted 3 bytes]`, while `content` elsewhere
    // stays a normal text.
    const isMemory = inMemory || isMemoryQueryAction(value.action);
    const entries = Object.entries(value).map(([name, item]) => [name, redact(item, rule, depth + 1, name, isMemory)]);
    return Object.fromEntries(entries);
  }
  if (typeof value !== 'string') return value;
  if (key === 'summaryMarkdown' || (key === 'content' && inMemory)) {
    return `[redacted ${Buffer.byteLength(value)} bytes]`;
  }
  if (key === 'bytes') return `[base64 ${value.length} chars]`;
  if ((key === 'sourceHash' || key === 'fullContentHash') && value.length > HASH_LENGTH) {
    return `${value.slice(0, HASH_LENGTH)}…`;
  }
  // Here a whole frame travels as JSON text, whose inner keys the rules would miss. It is parsed,
  // redacted and serialized again; text that doesn't parse is treated as an ordinary string.
  const wrapped = key === 'msgDetail' ? parseJson(value) : undefined;
  if (wrapped !== undefined) return JSON.stringify(redact(wrapped, rule, depth, '', inMemory));
  return stripUrlSecrets(rule(key, value));
}

/** Hides memory contents, inline files and the signatures of links. */
export function redactMemorySummaryForLog(value: unknown): unknown {
  return redact(value, (_key, text) => text);
}

/** Also shortens the texts of an answer. */
export function redactCloudChatLogValue(value: unknown): unknown {
  return redact(value, (key, text) => (CLOUD_CHAT_LOG_TEXT_KEYS.has(key) ? abbreviateCloudChatLogText(text) : text));
}

function abbreviateCloudChatLogText(text: string): string {
  return text.length > ABBREVIATED_LENGTH ? `${text.slice(0, ABBREVIATED_LENGTH)}…(${text.length})` : text;
}

function capped(text: string): string {
  // The number is the full length, not the part cut off: 5000 characters give the first 3000 and
  // `…(truncated 5000)`.
  return text.length > MAX_LOG_LENGTH ? `${text.slice(0, MAX_LOG_LENGTH)}…(truncated ${text.length})` : text;
}

export function formatCloudChatUplinkLog(frame: object): string {
  return capped(JSON.stringify(redactMemorySummaryForLog(frame)));
}

/** `parsed` is undefined if the text is not JSON. */
export function formatCloudChatDownlinkLog(text: string, parsed: unknown): string {
  return capped(parsed === undefined ? stripUrlSecrets(text) : JSON.stringify(redactCloudChatLogValue(parsed)));
}
