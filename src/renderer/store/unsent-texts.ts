import type { AppState } from './app-store.ts';
import type { StateAccess } from './context.ts';
import type { CurrentUser } from './current-user.ts';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';
import type { ComposerEntry } from './queue.ts';

export const UNSENT_TEXTS_KEY = 'zarn.unsent-texts';

/** A pasted file takes too long to be written with each key. */
const SAVE_DELAY_MS = 300;

/** What the user has written and the agent hasn't got yet. */
type UnsentTexts = Pick<AppState, 'composerDrafts' | 'queuedSends'>;

export function readUnsentTexts(storage: PageStorage): UnsentTexts {
  const { composerDrafts, queuedSends } = (readStored(storage, UNSENT_TEXTS_KEY) ?? {}) as Record<string, unknown>;
  const isEntry = (entry: unknown) => typeof (entry as Partial<ComposerEntry> | null)?.text === 'string';
  return {
    composerDrafts: pick(composerDrafts, (text) => typeof text === 'string'),
    queuedSends: pick(queuedSends, (entries) => Array.isArray(entries) && entries.length > 0 && entries.every(isEntry)),
  };
}

function pick<T>(record: unknown, isSound: (value: unknown) => boolean): Record<string, T> {
  return Object.fromEntries(Object.entries(record ?? {}).filter(([, value]) => isSound(value)));
}

/** Answers what has to be called after each change. */
export function createUnsentTextsKeeper(storage: PageStorage, user: CurrentUser, get: StateAccess['get']): () => void {
  const pending = user.own(() => ({ timer: undefined as ReturnType<typeof setTimeout> | undefined }));

  function save(): void {
    clearTimeout(pending().timer);
    pending().timer = undefined;
    const { composerDrafts, queuedSends } = get();
    writeStored(storage, UNSENT_TEXTS_KEY, { composerDrafts, queuedSends } satisfies UnsentTexts);
  }

  // A window that is loaded anew waits for no timer.
  globalThis.window?.addEventListener('pagehide', () => pending().timer && save());

  return () => {
    const { signal } = user;
    pending().timer ??= setTimeout(() => !signal.aborted && save(), SAVE_DELAY_MS);
  };
}
