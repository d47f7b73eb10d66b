import type { AppState } from './app-store.ts';
import type { StateAccess } from './context.ts';
import type { CurrentUser } from './current-user.ts';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';
import type { ComposerEntry } from './queue.ts';

export const UNSENT_TEXTS_KEY = 'zarn.unsent-texts';

/** Saves are delayed because a large paste is too slow to write on every keystroke. */
const SAVE_DELAY_MS = 300;

/** Drafts and queued messages. */
type UnsentTexts = Pick<AppState, 'composerDrafts' | 'queuedSends'>;

export function readUnsentTexts(storage: PageStorage): UnsentTexts {
  const { composerDrafts, queuedSends } = (readStored(storage, UNSENT_TEXTS_KEY) ?? {}) as Record<string, unknown>;
  const isEntry = (entry: unknown) => typeof (entry as Partial<ComposerEntry> | null)?.text === 'string';
  return {
    composerDrafts: pick(composerDrafts, (text) => typeof text === 'string'),
    queuedSends: pick(queuedSends, (entries) => Array.isArray(entries) && entries.length > 0 && entries.every(isEntry)),
  };
}

function pick<T>(record: unknown, isValid: (value: unknown) => boolean): Record<string, T> {
  return Object.fromEntries(Object.entries(record ?? {}).filter(([, value]) => isValid(value)));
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
