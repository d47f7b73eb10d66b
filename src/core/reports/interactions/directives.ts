/*
 * Reads an interaction that came from outside: its streamed text and references, the answers to
 * cards, whether the turn has ended, and its cost. The directive readers pick directives by
 * header, keep only payloads that are records, and check the members one by one, so a malformed
 * part is dropped or replaced by a default. The decision whether a turn has ended builds on the
 * streaming slice, and the decision whether its answer is whole builds on both.
 */
import { defined, fieldsOf, isFields, itemsOf, stringOf, textOf, textsOf, type Fields } from '#shared/lib/fields';
import { hasHeader } from '#shared/mirror/frames';
import { INTERACTION_STATUS, STREAMING_TEXT_HEADER } from '#shared/mirror/ids';
import { CARD_ANSWER_HEADER } from '#shared/mirror/protocol';
import type { ReportAskUserAnswer, SyncInteractionRow } from '../topics/types.ts';
import type { ReportReference } from '../turns/types.ts';
import { isWebUrl } from './file-names.ts';
import { parseConsumedPoints } from './rows.ts';

/** The whole reasoning and the whole answer of a turn so far. */
export interface DisplayStreamingSlice {
  reasoningText: string;
  streamingText: string;
  isStart: boolean;
  isFinal: boolean;
  stepInfo?: string;
  references: ReportReference[];
}

/** An answer to a card, given on any device. */
export interface RemoteAnswer {
  userCancel: boolean;
  responderDeviceId: string;
  answers: ReportAskUserAnswer[];
}

export const directivesOf = (interaction: SyncInteractionRow): Fields[] => itemsOf(interaction.response?.directives);

/** Follows a path of member names through untrusted records. */
export function valueAt(value: unknown, ...path: string[]): unknown {
  // Every step goes through `fieldsOf`, so a level that is missing or isn't a record leads to
  // undefined instead of an exception.
  return path.reduce((current, name) => fieldsOf(current)[name], value);
}

/**
 * Keeps the order of the directives. A matching directive whose payload isn't a record is left
 * out.
 */
function payloadsOf(interaction: SyncInteractionRow, matches: (directive: Fields) => boolean): Fields[] {
  return directivesOf(interaction)
    .filter(matches)
    .map(({ payload }) => payload)
    .filter(isFields);
}

export function extractStreamingReferenceItems(payload: unknown): ReportReference[] {
  const references = itemsOf(valueAt(payload, 'reference', 'items')).flatMap((item) => {
    const card = fieldsOf(valueAt(item, 'card', 'params'));
    const url = textOf(valueAt(card, 'link', 'webLink', 'url'));
    // These two come from the item's own `params`, whereas the title and the link come from the
    // card's. `name` serves as the source if `source` isn't a string.
    const { source, name } = fieldsOf(item.params);
    return isWebUrl(url) ? [defined({ url, title: textOf(card.title), source: textOf(stringOf(source) ?? name) })] : [];
  });
  // Merging into an empty list removes the URLs that are repeated within this payload.
  return upsertReferences([], references);
}

/** Appends the references whose URL is new. */
export function upsertReferences(existing: ReportReference[], incoming: ReportReference[]): ReportReference[] {
  // Hands back the same array, not a copy, if nothing comes in.
  if (incoming.length === 0) return existing;
  const known = new Set(existing.map(({ url }) => url));
  // `known.add` returns the set, which is truthy, so the filter also records each URL it lets
  // through. With a known and b, b incoming, the result is a, b.
  return [...existing, ...incoming.filter(({ url }) => !known.has(url) && known.add(url))];
}

export function extractDisplayStreamingSlice(interaction: SyncInteractionRow): DisplayStreamingSlice | undefined {
  // Only the first streaming payload counts. Its text is the whole answer so far, so nothing has
  // to be joined.
  const [payload] = payloadsOf(interaction, (directive) => hasHeader(directive, STREAMING_TEXT_HEADER));
  return (
    payload &&
    defined({
      reasoningText: stringOf(payload.reasoningText) ?? '',
      streamingText: stringOf(payload.streamingText) ?? stringOf(payload.contextText) ?? '',
      isStart: payload.isStart === true,
      isFinal: payload.isFinal === true,
      stepInfo: textOf(payload.stepInfo),
      references: extractStreamingReferenceItems(payload),
    })
  );
}

/** Returns the answers to all cards of the turn, because the newest one may stand anywhere among them. */
export function extractSyncTopicInvokeRsp(interaction: SyncInteractionRow): RemoteAnswer[] {
  const isAnswer = ({ header }: Fields) => {
    const { namespace, name } = fieldsOf(header);
    return textOf(namespace) === CARD_ANSWER_HEADER.namespace && textOf(name) === CARD_ANSWER_HEADER.name;
  };
  return payloadsOf(interaction, isAnswer).map(readAnswer);
}

/**
 * An answer without a question id is dropped, but the record itself stays, so a cancelled card
 * with no answers is still reported.
 */
function readAnswer(payload: Fields): RemoteAnswer {
  const answers = itemsOf(payload.answers).flatMap((answer) => {
    const id = textOf(answer.question_id);
    const selected = optionTexts(answer.selected_options);
    return id
      ? [defined({ question_id: id, selected_options: selected, custom_text: textOf(answer.custom_text) })]
      : [];
  });
  return {
    userCancel: payload.user_cancel === true,
    responderDeviceId: textOf(payload.responder_device_id) ?? '',
    answers,
  };
}

/**
 * Booleans become "true" or "false" before `textsOf` sees them. A value that isn't an array gives
 * no options.
 */
export function optionTexts(value: unknown): string[] {
  return Array.isArray(value)
    ? textsOf(value.map((item: unknown) => (typeof item === 'boolean' ? String(item) : item)))
    : [];
}

/**
 * A final flag, or a known status other than normal or running, ends the turn at once. Otherwise a
 * finish time above 0 is needed, and it isn't enough for a turn that has a slice and an open
 * status. With finish time 5 and status running, a turn without a slice has ended, but one with a
 * slice that isn't final hasn't.
 */
export function isInteractionEnded(interaction: SyncInteractionRow): boolean {
  const { status, finish_time: finishTime = 0 } = interaction;
  const slice = extractDisplayStreamingSlice(interaction);
  const isOpen = status === INTERACTION_STATUS.normal || status === INTERACTION_STATUS.running;
  if (slice?.isFinal || (status !== undefined && !isOpen)) return true;
  // A turn that was never streamed has no final flag, so its finish time decides.
  return finishTime > 0 && (status === undefined || !slice);
}

/** An answer that was never streamed arrives in one piece, perhaps before the turn counts as ended. */
export function hasWholeAnswer(interaction: SyncInteractionRow): boolean {
  // The content of a streamed turn may be only a part of the answer, so content alone is proof
  // only if there is no slice.
  const isStreamed = extractDisplayStreamingSlice(interaction) !== undefined;
  return isInteractionEnded(interaction) || (!isStreamed && Boolean(interaction.response?.content));
}

export function cloudInteractionRoundCost(conversationId: string, interaction: SyncInteractionRow) {
  const id = conversationId.trim();
  const syncId = textOf(interaction.sync_interaction_id);
  const consumedPoints = parseConsumedPoints(interaction.consumedPoints);
  // The points are compared with undefined, not tested for truth, so a cost of 0 isn't discarded
  // here.
  if (!id || !syncId || consumedPoints === undefined) return undefined;
  // The interaction's id also serves as the run id, as the row is the only source of either.
  return { conversationId: id, runId: syncId, consumedPoints, syncInteractionId: syncId };
}
