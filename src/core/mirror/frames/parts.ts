import { CARD_ANSWER_HEADER, OTHER_ANSWER_NAMESPACE } from '#shared/mirror/protocol';

/** The phone may answer a card in either namespace. */
export const ANSWER_HEADERS = [CARD_ANSWER_HEADER, { ...CARD_ANSWER_HEADER, namespace: OTHER_ANSWER_NAMESPACE }];
export const STREAM_METHOD = 'message/stream';

/** Returns the first string that isn't blank, trimmed. */
export function firstId(...values: unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === 'string' && value.trim() !== '')?.trim();
}
