import type { ZarnApi } from '#shared/bridge/contract';
import { isDockElementContextPayload, isWebElementContextPayload } from '#shared/chat/elements';
import { answerEntryName, sendingEntryName } from '#shared/files/unsent-texts';
import { errorMessage } from '#shared/lib/errors';
import { isAnswerProgress } from '../chat-model/answer-draft.ts';
import { type ComposerDraft, joinDrafts, type PlacedChip } from '../chat-model/composer-draft.ts';
import type { ComposerEntry } from '../chat-model/composer-entry.ts';
import type { AppState } from './app-store.ts';
import { composerDraftKey, isStartingDraftKey } from './composer-drafts.ts';
import type { StateAccess } from './context.ts';
import type { CurrentUser } from './current-user.ts';
import { without } from './records.ts';

interface UnsentTextsDeps {
  zarn: ZarnApi;
  user: CurrentUser;
  get: StateAccess['get'];
  set: StateAccess['set'];
  warn(text: string): void;
}

/** Saves are delayed because a large paste is too slow to write on every keystroke. */
const SAVE_DELAY_MS = 300;
export const RETRY_MS = 5000;

/** Drafts, queued messages, questions that the agent doesn't have yet, and answers to its own. */
type UnsentTexts = Pick<AppState, 'composerDrafts' | 'queuedSends' | 'sendingEntries' | 'answersInProgress'>;

const PREFIXES = {
  composerDrafts: 'draft:',
  queuedSends: 'queue:',
  sendingEntries: sendingEntryName(''),
  answersInProgress: answerEntryName(''),
} as const;

/** The names under which the core keeps them. */
function entriesOf(texts: UnsentTexts): [string, unknown][] {
  const named = (list: keyof UnsentTexts) =>
    Object.entries(texts[list]).map(([key, value]): [string, unknown] => [PREFIXES[list] + key, value]);
  return (Object.keys(PREFIXES) as (keyof UnsentTexts)[]).flatMap(named);
}

/** Upload states are dropped, since the uploaded copies may have expired or the files may have changed. */
function parseTexts(stored: Record<string, unknown>): UnsentTexts {
  return {
    composerDrafts: withoutStartingDrafts(readRecord(stored, PREFIXES.composerDrafts, readDraft)),
    queuedSends: readRecord(stored, PREFIXES.queuedSends, readQueue),
    sendingEntries: readRecord(stored, PREFIXES.sendingEntries, (value) => readQueue([value])?.[0]),
    answersInProgress: readRecord(stored, PREFIXES.answersInProgress, (value) =>
      isAnswerProgress(value) ? { ...value, isLeft: true as const } : undefined,
    ),
  };
}

/** The tasks that were being created when the window closed are new again. */
function withoutStartingDrafts(drafts: Record<string, ComposerDraft>): Record<string, ComposerDraft> {
  const newTask = composerDraftKey(undefined);
  return Object.entries(drafts)
    .filter(([key]) => isStartingDraftKey(key))
    .reduceRight((rest, [key, draft]) => joinRecords({ [newTask]: draft }, without(rest, key), joinDrafts), drafts);
}

/** Keeps both if the user has begun to type while the stored ones were loading. */
export function joinTexts(first: UnsentTexts, second: UnsentTexts): UnsentTexts {
  return {
    composerDrafts: joinRecords(first.composerDrafts, second.composerDrafts, joinDrafts),
    queuedSends: joinRecords(first.queuedSends, second.queuedSends, (before, after) => [...before, ...after]),
    sendingEntries: { ...first.sendingEntries, ...second.sendingEntries },
    answersInProgress: { ...first.answersInProgress, ...second.answersInProgress },
  };
}

function joinRecords<T>(
  first: Record<string, T>,
  second: Record<string, T>,
  join: (first: T, second: T) => T,
): Record<string, T> {
  const joined = { ...first };
  for (const [key, value] of Object.entries(second)) joined[key] = joined[key] ? join(joined[key], value) : value;
  return joined;
}

/** Reads the entries whose names begin with the prefix, and leaves out those that are damaged. */
function readRecord<T>(
  stored: Record<string, unknown>,
  prefix: string,
  read: (value: unknown) => T | undefined,
): Record<string, T> {
  const entries = Object.entries(stored)
    .filter(([name]) => name.startsWith(prefix))
    .map(([name, value]) => [name.slice(prefix.length), read(value)] as const);
  return Object.fromEntries(entries.filter((entry): entry is [string, T] => entry[1] !== undefined));
}

function readDraft(stored: unknown): ComposerDraft | undefined {
  const { text, chips, prompt, webElements, dockElements } = (stored ?? {}) as Partial<ComposerDraft>;
  if (typeof text !== 'string') return undefined;
  return {
    text,
    chips: listOf(chips).filter(isChip),
    ...(typeof prompt === 'string' && { prompt }),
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

interface SaveTimers {
  id?: ReturnType<typeof setTimeout>;
  retryId?: ReturnType<typeof setTimeout>;
  maySave: boolean;
}

/** Keeps drafts and queued messages in the core, which has room for them and knows which pictures they need. */
export class UnsentTextsKeeper {
  readonly #deps: UnsentTextsDeps;
  /** What the core has, by name. */
  readonly #kept;
  readonly #timer;

  constructor(deps: UnsentTextsDeps) {
    this.#deps = deps;
    this.#kept = deps.user.own(() => new Map<string, unknown>());
    this.#timer = deps.user.own((): SaveTimers => ({ maySave: false }));
    // The page may be unloaded before the next save is due.
    globalThis.window?.addEventListener('pagehide', () => this.flush());
  }

  /** Resolves to undefined if another program holds the file. Nothing is saved before `startSaving`. */
  async load(): Promise<UnsentTexts | undefined> {
    const { zarn, warn } = this.#deps;
    const kept = this.#kept();
    const stored = await zarn.files
      .readUnsentTexts()
      .catch((error: unknown) => void warn(`未发送内容读取失败：${errorMessage(error)}`));
    if (!stored) return undefined;
    const texts = parseTexts(stored);
    for (const [name, value] of [...Object.entries(stored), ...entriesOf(texts)]) kept.set(name, value);
    return texts;
  }

  /** Call it once the state holds what was loaded. An earlier save would replace that. */
  startSaving(): void {
    this.#timer().maySave = true;
    this.saveSoon();
  }

  /** Call it after every change. */
  saveSoon(): void {
    const { signal } = this.#deps.user;
    const timer = this.#timer();
    if (timer.maySave) timer.id ??= setTimeout(() => !signal.aborted && this.#save(), SAVE_DELAY_MS);
  }

  /** Saves without the delay what is still to be saved. */
  flush(): void {
    if (this.#timer().id) this.#save();
  }

  #save(): void {
    const { get } = this.#deps;
    const timer = this.#timer();
    clearTimeout(timer.id);
    timer.id = undefined;
    const kept = this.#kept();
    const current = new Map(entriesOf(get()));
    const changes = Object.fromEntries([
      ...[...kept.keys()].flatMap((name) => (current.has(name) ? [] : [[name, null] as const])),
      ...[...current].filter(([name, value]) => kept.get(name) !== value),
    ]);
    for (const [name, value] of Object.entries(changes)) {
      if (value === null) kept.delete(name);
      else kept.set(name, value);
    }
    if (Object.keys(changes).length > 0) void this.#keep(changes);
  }

  /** The core tries again by itself. Asking it once more tells whether that has succeeded. */
  async #keep(changes: Record<string, unknown>): Promise<void> {
    const { zarn, set, user, warn } = this.#deps;
    const { signal } = user;
    const hasFailed = await zarn.files.keepUnsentTexts(changes).then(
      () => false,
      (error: unknown) => {
        warn(`未发送内容保存失败：${errorMessage(error)}`);
        return true;
      },
    );
    if (signal.aborted) return;
    set({ lacksSavedTexts: hasFailed });
    if (!hasFailed) return;
    const timer = this.#timer();
    timer.retryId ??= setTimeout(() => {
      timer.retryId = undefined;
      if (!signal.aborted) void this.#keep({});
    }, RETRY_MS);
  }
}
