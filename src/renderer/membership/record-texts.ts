/*
 * Turns the raw title and description of a record into the two texts of a row. Known prompts are
 * recognized by how the description starts, so the text is restored and trimmed before that check
 * and shortened after it.
 */
import type { OrderRecord } from '#shared/account/billing';
import { restoreVisibleUserText } from '#shared/chat/user-context';

const DESCRIPTION_MAX_LENGTH = 60;

function sanitizeOrderRecordText(text = ''): string {
  return restoreVisibleUserText(text).trim();
}

/** A request that the app makes for itself may be listed under its prompt, which the user has never seen. */
function friendlyAuxBillingQuery(description: string): string {
  if (description.startsWith('你负责润色')) return '润色任务描述';
  return /^你负责给(?:对话起标题|定时任务起名)/.test(description) ? '生成任务名称' : description;
}

function truncateOrderRecordDescription(description: string): string {
  // Array.from splits by code point, so the cut can't halve a surrogate pair. A run of whitespace
  // counts as one character; 61 characters become 60 and an ellipsis.
  const characters = Array.from(description.replaceAll(/\s+/g, ' '));
  return characters.slice(0, DESCRIPTION_MAX_LENGTH).join('') + (characters.length > DESCRIPTION_MAX_LENGTH ? '…' : '');
}

export function recordTexts({ bizTitle, bizDescription, createTime }: OrderRecord): { title: string; detail: string } {
  const description = friendlyAuxBillingQuery(sanitizeOrderRecordText(bizDescription)).trim();
  return {
    title: sanitizeOrderRecordText(bizTitle) || '其他',
    detail: [createTime, truncateOrderRecordDescription(description)].filter(Boolean).join(' '),
  };
}
