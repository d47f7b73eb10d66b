import type { ExpertIdentity } from '#shared/chat/chat';
import { isRiskRemindText } from '#shared/chat/risk';
import { parseJson } from '#shared/lib/json';
import type { TerminalRunStatus } from './run.ts';

/** Storage key. The data belongs to the signed-in user. */
export const SESSION_RUN_OUTCOME_KEY = 'zarn.turn-outcomes';

const ROWS_PER_CONVERSATION = 40;
/** Two records of the same turn may differ this much in their start times. */
const SAME_START_MS = 2000;
/** Text is truncated because a few large pastes would fill the storage quota. */
const KEPT_TEXT_LENGTH = 200;

/** Local record of a turn for which the agent stores no answer. */
export interface ChatRunOutcome {
  conversationId: string;
  userMessageId: string;
  userCreatedAt: number;
  /** Truncated by `turnText`. */
  userText: string;
  status: TerminalRunStatus;
  startedAt: number;
  endedAt: number;
  error?: string;
  /** What the service said, if `error` is a text for the user. */
  errorMessage?: string;
  /** The turn completed without any answer. */
  noResponse?: true;
  expertIdentity?: ExpertIdentity;
  expertNone?: true;
  riskRejected?: true;
}

type TurnKey = Pick<ChatRunOutcome, 'conversationId' | 'userMessageId' | 'userText' | 'startedAt'>;

export interface TurnOutcomeLedger {
  /** Records only what history omits: stopped, failed and empty turns. */
  recordTurnRunOutcome(outcome: ChatRunOutcome): void;
  clearTurnRunOutcome(turn: TurnKey): void;
  /** Oldest first. Returns the same array until the data changes. */
  readConversationRunOutcomes(conversationId: string): readonly ChatRunOutcome[];
  clearConversationRunOutcomes(conversationId: string): void;
}

const NO_ROWS: readonly ChatRunOutcome[] = [];

export function createTurnOutcomeLedger(storage: Pick<Storage, 'getItem' | 'setItem'>): TurnOutcomeLedger {
  let storedText: string | null = null;
  let stored = new Map<string, ChatRunOutcome[]>();

  function readOutcomeMap(): Map<string, ChatRunOutcome[]> {
    const text = storage.getItem(SESSION_RUN_OUTCOME_KEY);
    if (text !== storedText) {
      storedText = text;
      stored = parseOutcomeMap(text);
    }
    return stored;
  }

  function write(conversationId: string, rows: ChatRunOutcome[]): void {
    const map = new Map(readOutcomeMap());
    if (rows.length > 0) map.set(conversationId, rows);
    else map.delete(conversationId);
    try {
      storage.setItem(SESSION_RUN_OUTCOME_KEY, JSON.stringify(Object.fromEntries(map)));
    } catch {
      // Full storage must not fail the turn. The outcome is then lost when the window closes.
    }
  }

  return {
    recordTurnRunOutcome(outcome) {
      const conversationId = outcome.conversationId.trim();
      if (!conversationId || (outcome.status === 'completed' && !outcome.noResponse)) return;
      const rows = readOutcomeMap().get(conversationId) ?? [];
      const index = rows.findIndex((row) => isSameTurn(row, outcome));
      const known = rows[index];
      // An empty completion may arrive after the error that caused it.
      if (outcome.noResponse && known && known.status !== 'completed') return;
      const expertIdentity = parseExpertIdentity(outcome.expertIdentity);
      const earlier = expertIdentity || outcome.expertNone ? undefined : known;
      const row = {
        ...outcome,
        conversationId,
        userText: turnText(outcome.userText),
        expertIdentity: expertIdentity ?? earlier?.expertIdentity,
        expertNone: outcome.expertNone ?? earlier?.expertNone,
        riskRejected: outcome.riskRejected ?? earlier?.riskRejected,
      };
      write(conversationId, (known ? rows.with(index, row) : [...rows, row]).slice(-ROWS_PER_CONVERSATION));
    },
    clearTurnRunOutcome(turn) {
      const conversationId = turn.conversationId.trim();
      const rows = readOutcomeMap().get(conversationId) ?? [];
      const kept = rows.filter((row) => !isSameTurn(row, turn));
      if (kept.length < rows.length) write(conversationId, kept);
    },
    readConversationRunOutcomes(conversationId) {
      return readOutcomeMap().get(conversationId) ?? NO_ROWS;
    },
    clearConversationRunOutcomes(conversationId) {
      if (readOutcomeMap().has(conversationId)) write(conversationId, []);
    },
  };
}

function isSameTurn(row: ChatRunOutcome, turn: TurnKey): boolean {
  if (turn.userMessageId && row.userMessageId === turn.userMessageId) return true;
  const startGap = Math.abs(row.startedAt - turn.startedAt);
  return turnText(row.userText) === turnText(turn.userText) && startGap <= SAME_START_MS;
}

/** Truncates the user's text to a prefix that is long enough to identify the turn. */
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
    errorMessage: textOr(row.errorMessage, '').trim() || undefined,
    noResponse: row.noResponse === true || undefined,
    expertIdentity: parseExpertIdentity(row.expertIdentity),
    expertNone: row.expertNone === true || undefined,
    riskRejected: row.riskRejected === true || isRiskRemindText(textOr(row.error, '')) || undefined,
  };
}

function parseExpertIdentity(value: unknown): ExpertIdentity | undefined {
  const stored = (value ?? {}) as Partial<ExpertIdentity>;
  const name = textOr(stored.name, '').trim();
  if (!name) return undefined;
  return {
    name,
    type: stored.type === 'agent' || stored.type === 'team' ? stored.type : undefined,
    avatar: textOr(stored.avatar, '') || undefined,
    badge: textOr(stored.badge, '') || undefined,
  };
}

function isTime(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0;
}

function textOr(value: unknown, fallback: string): string {
  return typeof value === 'string' ? value : fallback;
}
