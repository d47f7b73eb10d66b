import type { RiskRedactionEntry } from '#shared/chat/risk-redaction';
import { INTERACTION_STATUS } from '#shared/mirror/ids';
import type { ReportFrameOptions } from './report-frames.ts';
import type { ReportTurnState } from './turn-state.ts';

export interface TurnOutcome {
  ok: boolean;
  aborted: boolean;
}

const STATUS = {
  final: INTERACTION_STATUS.normal,
  abort: INTERACTION_STATUS.aborted,
  error: INTERACTION_STATUS.failed,
};

/** Other devices show a rejected answer as this one does: only the reminder. */
export function finalFrameOf(turn: ReportTurnState, outcome: TurnOutcome, rejection: RiskRedactionEntry | undefined) {
  const reason = outcome.aborted ? 'abort' : outcome.ok && !rejection ? 'final' : 'error';
  const options: ReportFrameOptions = { isFinal: true, status: STATUS[reason] };
  if (!rejection) return { reason, turn, options };
  const redaction = { finalText: rejection.remind, finalReasoningText: '' };
  return { reason, turn: { ...turn, artifacts: [], references: [] }, options: { ...options, ...redaction } };
}
