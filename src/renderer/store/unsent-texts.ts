import { isDockElementContextPayload, isWebElementContextPayload } from '#shared/chat/elements';
import { type ComposerDraft, EMPTY_DRAFT, type PlacedChip } from '../chat-model/composer-draft.ts';
import type { ComposerEntry } from '../chat-model/composer-entry.ts';
import type { AppState } from './app-store.ts';
import type { StateAccess } from './context.ts';
import type { CurrentUser } from './current-user.ts';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';

export const UNSENT_TEXTS_KEY = 'zarn.unsent-texts';

/** Saves are delayed because a large paste is too slow to write on every keystroke. */
const SAVE_DELAY_MS = 300;

/** Drafts and queued messages. */
type UnsentTexts = Pick<AppState, 'composerDrafts' | 'queuedSends'>;

/** Upload states are dropped, since the uploaded copies may have expired or the files may have changed. */
export function readUnsentTexts(storage: PageStorage): UnsentTexts {
  const { composerDrafts, queuedSends } = (readStored(storage, UNSENT_TEXTS_KEY) ?? {}) as Record<string, unknown>;
  return { composerDrafts: readRecord(composerDrafts, readDraft), queuedSends: readRecord(queuedSends, readQueue) };
}

function readRecord<T>(record: unknown, read: (value: unknown) => T | undefined): Record<string, T> {
  const entries = Object.entries(record ?? {}).map(([key, value]) => [key, read(value)] as const);
  return Object.fromEntries(entries.filter((entry): entry is [string, T] => entry[1] !== undefined));
}

function readDraft(stored: unknown): ComposerDraft | undefined {
  // Earlier versions stored the text alone.
  if (typeof stored === 'string') return { ...EMPTY_DRAFT, text: stored };
  const { text, chips, webElements, dockElements } = (stored ?? {}) as Partial<ComposerDraft>;
  if (typeof text !== 'string') return undefined;
  return {
    text,
    chips: listOf(chips).filter(isChip),
    uploadStates: {},
    webElements: listOf(webElements).filter(isWebElementContextPayload),
    dockElements: listOf(dockElements).filter(isDockElementContextPayload),
  };
}

function isChip(value: unknown): value is PlacedChip {
  const { kind, name, path, offset } = (value ?? {}) as Record<string, unknown>;
  const isKnown = kind === 'file' ? typeof path === 'string' : kind === 'skill' || kind === 'category';
  return isKnown && typeof name === 'string' && Number.isInteger(offset);
}

function readQueue(stored: unknown): ComposerEntry[] | undefined {
  const entries = listOf(stored).filter(
    (entry): entry is ComposerEntry => typeof (entry as ComposerEntry | null)?.text === 'string',
  );
  return entries.length > 0 ? entries.map((entry) => ({ ...entry, uploadStates: {} })) : undefined;
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Returns a function that schedules a save. Call it after every change. */
export function createUnsentTextsKeeper(storage: PageStorage, user: CurrentUser, get: StateAccess['get']): () => void {
  const pending = user.own(() => ({ timer: undefined as ReturnType<typeof setTimeout> | undefined }));

  function save(): void {
    clearTimeout(pending().timer);
    pending().timer = undefined;
    const { composerDrafts, queuedSends } = get();
    writeStored(storage, UNSENT_TEXTS_KEY, { composerDrafts, queuedSends } satisfies UnsentTexts);
  }

  // Flush the pending save before the page unloads.
  globalThis.window?.addEventListener('pagehide', () => pending().timer && save());

  return () => {
    const { signal } = user;
    pending().timer ??= setTimeout(() => !signal.aborted && save(), SAVE_DELAY_MS);
  };
}
