// Every operation returns a new state, or the same one if nothing changes.
import { randomUUID } from 'node:crypto';
import { restoreVisibleUserText } from '#shared/chat/user-context';
import { defined, numericOf, textOf } from '#shared/lib/fields';
import { toLocalConvId } from '#shared/mirror/ids';
import { extensionOf, isWebUrl } from '../interactions/file-names.ts';
import { normalizeQueryAttachments } from '../interactions/files.ts';
import type {
  AskUserCardInput,
  AskUserResponseInput,
  ReportArtifactInput,
  ReportQueryAttachment,
  ReportReference,
  ReportTurnInput,
} from './types.ts';

/**
 * The task id and size are required here, because applyArtifact fills in a random UUID and 0 where
 * the input gives none.
 */
export type ReportArtifact = ReportArtifactInput & { taskId: string; fileSize: number };
export type ReportAskUserCard = AskUserCardInput & { askUserId: string };
export type ReportAskUserResponse = AskUserResponseInput & { askUserId: string };

/** Identifies a turn in the cloud. It is kept after the turn's end, because the points are reported later. */
export interface ReportTurnSnapshot {
  convId: string;
  syncInteractionId: string;
  runId: string;
  title: string;
  sandboxType: 'local' | 'cloud';
  type: 'normal' | 'scheduled';
  workspace?: string;
  workspaceName?: string;
}

/**
 * Treat it as immutable. The functions below copy the lists and the map before changing them, so a
 * state that a caller still holds stays as it was.
 */
export interface ReportTurnState extends ReportTurnSnapshot {
  query: string;
  queryAttachments: ReportQueryAttachment[];
  thinking: string;
  output: string;
  streamingTextId: string;
  localCreatedAt: number;
  artifacts: ReportArtifact[];
  references: ReportReference[];
  askUserCards: ReportAskUserCard[];
  /** By interrupt id. A card and its answer carry the same id. */
  askUserIds: ReadonlyMap<string, string>;
  askUserResponses: ReportAskUserResponse[];
  /** A frame of the turn has been sent. */
  started: boolean;
}

const randomHex = () => randomUUID().replaceAll('-', '');

/** Other devices read the turn's time from the id. */
export const createSyncInteractionId = (): string => `00${Date.now()}_${randomHex().slice(0, 12)}`;
export const createAskUserId = (): string => `ask_${randomHex()}`;

/** The text sent to the agent can carry hidden context, such as local paths. */
const sanitizeReportQuery = restoreVisibleUserText;

export function createTurnState(input: ReportTurnInput): ReportTurnState {
  const convId = textOf(input.reportConvId) ?? toLocalConvId(input.conversationId);
  const query = sanitizeReportQuery(input.query);
  // A given title is used after clean-up, and the query only stands in if there is none. If the
  // chosen text yields nothing, the title is the conversation's convId.
  const title = textOf(input.title);
  return defined({
    convId,
    syncInteractionId: textOf(input.syncInteractionId) ?? createSyncInteractionId(),
    runId: input.runId,
    title: textOf(title ? sanitizeReportQuery(title) : query) ?? convId,
    query,
    queryAttachments: normalizeQueryAttachments(input.attachments),
    thinking: '',
    output: '',
    streamingTextId: randomHex(),
    localCreatedAt: input.localCreatedAt ?? Date.now(),
    sandboxType: input.sandboxType,
    type: input.type ?? 'normal',
    workspace: textOf(input.workspace),
    workspaceName: textOf(input.workspaceName),
    artifacts: [],
    references: [],
    askUserCards: [],
    askUserIds: new Map(),
    askUserResponses: [],
    started: false,
  });
}

/**
 * With an output of "ab", the text "c" gives "abc", or just "c" if it replaces. A replacement can
 * make the output shorter, which also lowers the growth that SnapshotPace measures.
 */
export function applyOutput(state: ReportTurnState, text: string, replace: boolean): ReportTurnState {
  return { ...state, output: replace ? text : state.output + text };
}

export function applyThinking(state: ReportTurnState, text: string, replace: boolean): ReportTurnState {
  return { ...state, thinking: replace ? text : state.thinking + text };
}

/** Replaces the item with the same key in place, or appends. */
function upsert<T>(items: T[], item: T, key: keyof T): T[] {
  // The -1 of a failed search must be handled first, because with(-1) would overwrite the last
  // item. with() returns a copy, so the list of the earlier state is untouched.
  const index = items.findIndex((known) => known[key] === item[key]);
  return index < 0 ? [...items, item] : items.with(index, item);
}

/**
 * An input without a task id gets a new one, so it is appended even if the same URL is already
 * listed. Only a repeated task id replaces an entry. A blank URL leaves the state as it is.
 */
export function applyArtifact(state: ReportTurnState, input: ReportArtifactInput): ReportTurnState {
  const url = input.url.trim();
  if (!url) return state;
  const name = input.name.trim() || 'file';
  // A file type of ".PDF" becomes "pdf". A lone "." is reduced to an empty string, so the || moves
  // on to the name's extension, and if that is empty too, the type is undefined.
  const artifact = defined({
    kind: input.kind,
    name,
    url,
    taskId: textOf(input.taskId) ?? randomUUID(),
    fileType: (textOf(input.fileType)?.replace(/^\./, '') || extensionOf(name)).toLowerCase() || undefined,
    fileSize: numericOf(input.fileSize) ?? 0,
  });
  return { ...state, artifacts: upsert(state.artifacts, artifact, 'taskId') };
}

export function applyReferences(state: ReportTurnState, items: readonly ReportReference[]): ReportTurnState {
  let { references } = state;
  for (const item of items) {
    const url = textOf(item.url);
    if (!isWebUrl(url)) continue;
    // URLs that differ only in case count as the same reference. A later item without a title or
    // source keeps the known one.
    const known = references.find((reference) => reference.url.toLowerCase() === url.toLowerCase());
    const title = textOf(item.title) ?? known?.title;
    const source = textOf(item.source) ?? known?.source;
    // Skipping an unchanged item leaves the list object itself alone, which the identity check at
    // the end relies on.
    if (known && known.title === title && known.source === source) continue;
    // upsert compares URLs exactly, so it must get the known spelling. Otherwise a later "/doc"
    // would be appended beside a known "/Doc" instead of updating it.
    references = upsert(references, defined({ url: known?.url ?? url, title, source }), 'url');
  }
  return references === state.references ? state : { ...state, references };
}

export function applyAskUserCard(state: ReportTurnState, input: AskUserCardInput): ReportTurnState {
  const interruptId = input.interruptId.trim();
  const source = input.source.trim();
  if (!interruptId || !source || input.questions.length === 0) return state;
  // An id already tied to this interrupt wins over the one in the input, so a card that is applied
  // again keeps its ask-user id.
  const askUserId = state.askUserIds.get(interruptId) ?? textOf(input.askUserId) ?? createAskUserId();
  // An expiry of 12.7 is cut to 12, while undefined and 0 pass through the && below unchanged.
  const expiry = numericOf(input.expiresAt);
  const card = defined({
    interruptId,
    source,
    askUserId,
    questions: input.questions,
    expiresAt: expiry && Math.trunc(expiry),
  });
  return {
    ...state,
    askUserCards: upsert(state.askUserCards, card, 'interruptId'),
    askUserIds: new Map(state.askUserIds).set(interruptId, askUserId),
  };
}

export function applyAskUserResponse(state: ReportTurnState, input: AskUserResponseInput): ReportTurnState {
  const interruptId = input.interruptId.trim();
  if (!interruptId) return state;
  // Unlike for a card, the input's own id comes first here. It is also stored in the map, so a
  // later card with this interrupt id takes it over.
  const askUserId = textOf(input.askUserId) ?? state.askUserIds.get(interruptId) ?? createAskUserId();
  const response = { interruptId, askUserId, userCancel: input.userCancel, answers: input.answers };
  // The answered card leaves the state in the same step. The spread has to come first, so that the
  // two fields after it override the old values.
  return {
    ...removeAskUserCard(state, interruptId),
    askUserResponses: upsert(state.askUserResponses, response, 'interruptId'),
    askUserIds: new Map(state.askUserIds).set(interruptId, askUserId),
  };
}

export function removeAskUserCard(state: ReportTurnState, interruptId: string): ReportTurnState {
  return dropAskUserCards(state, [interruptId]);
}

/**
 * The entry in askUserIds stays, so a dropped card that comes back gets the same ask-user id as
 * before.
 */
export function dropAskUserCards(state: ReportTurnState, interruptIds: readonly string[]): ReportTurnState {
  const askUserCards = withoutInterrupts(state.askUserCards, interruptIds);
  // Filtering can only remove items, so an equal length proves that nothing matched and the same
  // state can be returned.
  return askUserCards.length === state.askUserCards.length ? state : { ...state, askUserCards };
}

/**
 * Dropping an answer doesn't bring back the card that it removed.
 */
export function dropAskUserResponses(state: ReportTurnState, interruptIds: readonly string[]): ReportTurnState {
  const askUserResponses = withoutInterrupts(state.askUserResponses, interruptIds);
  return askUserResponses.length === state.askUserResponses.length ? state : { ...state, askUserResponses };
}

/**
 * Only the given ids are trimmed here, since the stored ones were trimmed when they were applied.
 * A blank id matches nothing, because cards and answers with a blank id are never stored.
 */
function withoutInterrupts<T extends { interruptId: string }>(items: T[], interruptIds: readonly string[]): T[] {
  const ids = new Set(interruptIds.map((id) => id.trim()));
  return items.filter(({ interruptId }) => !ids.has(interruptId));
}
