import { type ChatRunOutcome, turnText } from './turn-outcomes.ts';

/** The renderer's and the agent's timestamps are normally this close. */
const CREATED_AT_CLOSE_MS = 10_000;
/** The agent may start a turn long after it was sent. */
const CREATED_AT_RELAXED_MS = 120_000;

export interface OutcomeTurn {
  userId?: string;
  userCreatedAt?: number;
  userText: string;
  /** Whether the turn has a visible answer. A content-safety notice does not count. */
  hasResponse: boolean;
}

/** Returns the matching outcome row for each turn, or undefined. */
export function assignTurnRunOutcomes(
  rows: readonly ChatRunOutcome[],
  turns: readonly OutcomeTurn[],
): (ChatRunOutcome | undefined)[] {
  const assigned = turns.map((): ChatRunOutcome | undefined => undefined);
  const leftOver: ChatRunOutcome[] = [];
  const userIds = new Set(turns.map(({ userId }) => userId));
  const rank = (row: ChatRunOutcome) => (userIds.has(row.userMessageId) ? 0 : 1);
  // A row that only resembles a turn must not take the place of the turn's own row.
  for (const row of rows.toSorted((a, b) => rank(a) - rank(b))) {
    const index = bestTurn(row, turns, assigned);
    if (index === undefined) leftOver.push(row);
    else assigned[index] = row;
  }
  const last = turns.at(-1);
  const [row] = leftOver;
  if (last && !last.hasResponse && !assigned.at(-1) && row && leftOver.length === 1) {
    if (!last.userCreatedAt || createdGap(last.userCreatedAt, row) <= CREATED_AT_RELAXED_MS) {
      assigned[assigned.length - 1] = row;
    }
  }
  return assigned;
}

function bestTurn(
  row: ChatRunOutcome,
  turns: readonly OutcomeTurn[],
  assigned: readonly (ChatRunOutcome | undefined)[],
): number | undefined {
  let best: { index: number; score: number; gap: number } | undefined;
  for (const [index, turn] of turns.entries()) {
    const score = assigned[index] ? 0 : scoreOutcome(turn, row);
    if (score === 0) continue;
    const gap = createdGap(turn.userCreatedAt!, row);
    if (!best || score > best.score || (score === best.score && gap < best.gap)) best = { index, score, gap };
  }
  return best?.index;
}

/** Scores how well the row matches the turn. 0 means no match. */
function scoreOutcome(turn: OutcomeTurn, row: ChatRunOutcome): 0 | 40 | 50 | 80 | 100 {
  if (!turn.userCreatedAt) return 0;
  if (turn.userId && turn.userId === row.userMessageId) return 100;
  // An answered turn with the same text is often the second attempt after a failure, so only its id counts.
  if (turn.hasResponse) return 0;
  const gap = createdGap(turn.userCreatedAt, row);
  if (gap > CREATED_AT_RELAXED_MS) return 0;
  const asked = turnText(turn.userText);
  const kept = turnText(row.userText);
  if (asked && asked === kept) return gap <= CREATED_AT_CLOSE_MS ? 80 : 50;
  return gap <= CREATED_AT_CLOSE_MS && (!asked || !kept) ? 40 : 0;
}

function createdGap(userCreatedAt: number, row: ChatRunOutcome): number {
  return Math.abs(userCreatedAt - row.userCreatedAt);
}
