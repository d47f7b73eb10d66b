import { type Fields, fieldsOf, itemsOf, stringOf } from '#shared/lib/fields';
import { type ItemHeader } from '#shared/mirror/ids';
import { CARD_ANSWER_HEADER, OTHER_ANSWER_NAMESPACE } from '#shared/mirror/protocol';

/** The phone may answer a card in either namespace. */
export const ANSWER_HEADERS = [CARD_ANSWER_HEADER, { ...CARD_ANSWER_HEADER, namespace: OTHER_ANSWER_NAMESPACE }];
export const STREAM_METHOD = 'message/stream';

export function messageParts(frame: Fields): Fields[] {
  return itemsOf(fieldsOf(fieldsOf(frame.params).message).parts);
}

export function textFromParts(parts: Fields[]): string {
  return parts.map(({ text }) => stringOf(text)).join('');
}

export function hasHeader(item: Fields, { namespace, name }: ItemHeader): boolean {
  const header = fieldsOf(item.header);
  return header.namespace === namespace && header.name === name;
}

/** Returns the first string that isn't blank, trimmed. */
export function firstId(...values: unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === 'string' && value.trim() !== '')?.trim();
}
