/*
 * Turns what the user entered in the feedback form into the content, record and attachments to be
 * sent. Lengths are counted in code points throughout, so a cut can't split a character such as an
 * emoji. Text that is empty or too long throws, whereas an unsuitable attachment is only set aside
 * with a reason, so the other attachments can still be sent.
 */
import { createHash } from 'node:crypto';
import {
  FEEDBACK_ATTACHMENT_MAX_BYTES,
  FEEDBACK_ATTACHMENT_MAX_COUNT,
  FEEDBACK_ATTACHMENT_TYPES,
  FEEDBACK_TEXT_MAX_CHARS,
  type FeedbackAttachment,
  type FeedbackLogScope,
  type FeedbackSubmission,
} from '#shared/bridge/feedback';
import { textOf } from '#shared/lib/fields';

export interface AcceptedAttachment {
  name: string;
  bytes: Buffer;
  fileSha256: string;
}

/** The service's length limit, which includes the tags and the version suffix. */
const FEEDBACK_CONTENT_MAX = 1000;

const LOG_SCOPE_DAYS: Record<FeedbackLogScope, number> = { NONE: 0, ONE_DAY: 1, THREE_DAYS: 3, SEVEN_DAYS: 7 };

/** Returns 0 when no logs should be attached. */
export function logScopeDays(scope: FeedbackLogScope): number {
  // The fallback covers a scope that isn't in the table at run time, despite its type.
  return LOG_SCOPE_DAYS[scope] ?? 0;
}

/** Combines tags, text and app version into the submitted content. */
export function composeFeedbackContent(content: string, tags: string[], appVersion: string): string {
  // Spreading splits the text into code points: "😀" is one item here, although its UTF-16 length
  // is 2.
  const text = [...content.trim()];
  if (text.length === 0 && tags.length === 0) throw new Error('反馈内容不能为空');
  if (text.length > FEEDBACK_TEXT_MAX_CHARS) {
    throw new Error(`反馈内容不能超过 ${FEEDBACK_TEXT_MAX_CHARS} 个字符`);
  }
  const prefix = tags.map((tag) => `【${tag}】`).join('');
  const suffix = `\n（客户端版本：${appVersion}）`;
  // Only the user's text is cut; tags and version stay whole. With the tag "ab" and version 1.2.3,
  // the prefix takes 4 characters and the suffix 14, which leaves room for 982.
  const room = Math.max(0, FEEDBACK_CONTENT_MAX - countChars(prefix + suffix));
  return prefix + text.slice(0, room).join('') + suffix;
}

/** Builds the feedback record. The caller adds log and attachment metadata. */
export function buildFeedback(submission: FeedbackSubmission, content: string, platformAgentId: string): object {
  // The raw attachment data and the separate tags stay out of the record. The remaining fields are
  // spread first, so that the normalized values replace them.
  const { attachments: _attachments, tags: _tags, ...kept } = submission;
  const { srcChannel, datetime, timestamp, contactInfo, problemOneLevel, problemSecondLevel, agentInfo } = submission;
  return {
    ...kept,
    content,
    srcChannel: srcChannel?.trim() === 'qvxbr' ? 'qvxbr' : 'web',
    datetime: datetime ?? new Date().toISOString(),
    timestamp: normalizeFeedbackTimestamp(timestamp),
    // Undefined fields are omitted from the JSON.
    contactInfo: textOf(contactInfo),
    problemOneLevel: textOf(problemOneLevel),
    problemSecondLevel: textOf(problemSecondLevel),
    agentInfo: { agentId: textOf(agentInfo?.agentId) ?? platformAgentId },
  };
}

/**
 * Accepts only 13 digits, as in a timestamp in milliseconds. A 10-digit value in seconds is
 * replaced by the current time.
 */
function normalizeFeedbackTimestamp(timestamp = ''): string {
  return /^\s*\d{13}\s*$/.test(timestamp) ? timestamp.trim() : String(Date.now());
}

export function sanitizeFeedbackAttachments(attachments: FeedbackAttachment[]) {
  const accepted: AcceptedAttachment[] = [];
  const rejected: { name: string; reason: string }[] = [];
  for (const [index, { name, mime, data }] of attachments.entries()) {
    // The limit goes by position in the list, so a file rejected for another reason still uses up
    // a place. Files beyond the limit aren't decoded.
    const excess = index + 1 - FEEDBACK_ATTACHMENT_MAX_COUNT;
    if (excess > 0) {
      rejected.push({ name: name || `附件${excess}`, reason: `超出数量上限 ${FEEDBACK_ATTACHMENT_MAX_COUNT}` });
      continue;
    }
    // Node skips invalid base64 characters instead of throwing, so unusable data can end up as an
    // empty buffer, which rejectReason reports.
    const bytes = Buffer.from(data, 'base64');
    const reason = rejectReason(mime, bytes);
    if (reason) rejected.push({ name: name || '(未命名)', reason });
    else accepted.push({ name, bytes, fileSha256: createHash('sha256').update(bytes).digest('hex') });
  }
  return { accepted, rejected };
}

/**
 * Returns the first reason that applies, or undefined if the file is acceptable. A file of exactly
 * the maximum size passes.
 */
function rejectReason(mime: string, bytes: Buffer): string | undefined {
  if (!FEEDBACK_ATTACHMENT_TYPES.includes(mime)) return `不支持的类型 ${mime}`;
  if (bytes.length === 0) return '内容为空';
  return bytes.length > FEEDBACK_ATTACHMENT_MAX_BYTES ? '超出大小上限' : undefined;
}

/** Counts code points rather than UTF-16 units. */
export function countChars(text: string): number {
  return [...text].length;
}
