import { parseJson } from '#shared/lib/json';
import type { TerminalRunStatus } from './run.ts';

/** Key of the page storage; what stands there belongs to the signed-in user. */
export const SESSION_RUN_OUTCOME_KEY = 'zarn.turn-outcomes';

const ROWS_PER_CONVERSATION = 40;
/** How far the starts of one turn may lie apart when it is told twice. */
const SAME_START_MS = 2000;
/** A few pasted files would fill the page's storage, and nothing could be kept there any more. */
const KEPT_TEXT_LENGTH = 200;

/** What stays of a turn for which the agent stores no answer. */
export interface ChatRunOutcome {
  conversationId: string;
  userMessageId: string;
  userCreatedAt: number;
  /** Its beginning, as `turnText` gives it. */
  userText: string;
  status: TerminalRunStatus;
  startedAt: number;
  endedAt: number;
  error?: string;
  /** The turn completed without any answer. */
  noResponse?: true;
  riskRejected?: true;
}

type TurnKey = Pick<ChatRunOutcome, 'conversationId' | 'userMessageId' | 'userText' | 'startedAt'>;

export interface TurnOutcomeLedger {
  /** Keeps only what history won't tell: stopped, failed and empty turns. */
  recordTurnRunOutcome(outcome: ChatRunOutcome): void;
  clearTurnRunOutcome(turn: TurnKey): void;
  /** Oldest first; the same array as long as nothing changed. */
  readConversationRunOutcomes(conversationId: string): readonly ChatRunOutcome[];
  clearConversationRunOutcomes(conversationId: string): void;
}

const NO_ROWS: readonly ChatRunOutcome[] = [];

export function createTurnOutcomeLedger(storage: Pick<Storage, 'getItem' | 'setItem'>): TurnOutcomeLedger {
  let storedText: string | null = null;
  let stored = new Map<string, ChatRunOutcome[]>();

  function read(): Map<string, ChatRunOutcome[]> {
    const text = storage.getItem(SESSION_RUN_OUTCOME_KEY);
    if (text !== storedText) {
      storedText = text;
      stored = parseOutcomeMap(text);
    }
    return stored;
  }

  function write(conversationId: string, rows: ChatRunOutcome[]): void {
    const map = new Map(read());
    if (rows.length > 0) map.set(conversationId, rows);
    else map.delete(conversationId);
    try {
      storage.setItem(SESSION_RUN_OUTCOME_KEY, JSON.stringify(Object.fromEntries(map)));
    } catch {
      // A full storage must not stop the turn; its end is then only shown until the window closes.
    }
  }

  return {
    recordTurnRunOutcome(outcome) {
      const conversationId = outcome.conversationId.trim();
      if (!conversationId || (outcome.status === 'completed' && !outcome.noResponse)) return;
      const rows = read().get(conversationId) ?? [];
      const index = rows.findIndex((row) => isSameTurn(row, outcome));
      const known = rows[index];
      // The empty end of a turn may be told after the failure that caused it.
      if (outcome.noResponse && known && known.status !== 'completed') return;
      const userText = turnText(outcome.userText);
      const row = {
        ...outcome,
        conversationId,
        userText,
        ...(known?.riskRejected && { riskRejected: known.riskRejected }),
      };
      write(conversationId, (known ? rows.with(index, row) : [...rows, row]).slice(-ROWS_PER_CONVERSATION));
    },
    clearTurnRunOutcome(turn) {
      const conversationId = turn.conversationId.trim();
      const rows = read().get(conversationId) ?? [];
      const kept = rows.filter((row) => !isSameTurn(row, turn));
      if (kept.length < rows.length) write(conversationId, kept);
    },
    readConversationRunOutcomes(conversationId) {
      return read().get(conversationId) ?? NO_ROWS;
    },
    clearConversationRunOutcomes(conversationId) {
      if (read().has(conversationId)) write(conversationId, []);
    },
  };
}

function isSameTurn(row: ChatRunOutcome, turn: TurnKey): boolean {
  if (turn.userMessageId && row.userMessageId === turn.userMessageId) return true;
  const startGap = Math.abs(row.startedAt - turn.startedAt);
  return turnText(row.userText) === turnText(turn.userText) && startGap <= SAME_START_MS;
}

/** As much of the user's words as tells one turn from another. */
export function turnText(text: string): string {
  return text.trim().slice(0, KEPT_TEXT_LENGTH);
}

function parseOutcomeMap(text: string | null): Map<string, ChatRunOutcome[]> {
  const map = new Map<string, ChatRunOutcome[]>();
  const value = parseJson(text ?? '{}');
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return map;
  for (const [conversationId, rows] of Object.entries(value)) {
    const outcomes = Array.isArray(rows) ? rows.flatMap((row) => parseOutcome(row) ?? []) : [];
    if (conversationId && outcomes.length > 0) map.set(conversationId, outcomes);
  }
  return map;
}

function parseOutcome(value: unknown): ChatRunOutcome | undefined {
  const row = value as Partial<ChatRunOutcome> | null;
  if (typeof row !== 'object' || row === null || typeof row.conversationId !== 'string') return undefined;
  const { conversationId, status, userCreatedAt, startedAt, endedAt } = row;
  if (status !== 'aborted' && status !== 'error' && status !== 'completed') return undefined;
  if (!conversationId || !isTime(userCreatedAt) || !isTime(startedAt) || !isTime(endedAt)) return undefined;
  return {
    conversationId,
    userMessageId: textOr(row.userMessageId, ''),
    userCreatedAt,
    userText: textOr(row.userText, ''),
    status,
    startedAt,
    endedAt,
    error: textOr(row.error, '').trim() || undefined,
    noResponse: row.noResponse === true || undefined,
    riskRejected: row.riskRejected === true || undefined,
  };
}

function isTime(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0;
}

function textOr(value: unknown, fallback: string): string {
  return typeof value === 'string' ? value : fallback;
}
