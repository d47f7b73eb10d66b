import { CircleAlert, ShieldAlert, TriangleAlert } from 'lucide-react';
import { friendlyModelError, resolveErrorInfo } from '../../chat-model/model-errors.ts';
import type { ChatRun } from '../../chat-model/run.ts';
import type { ChatRunOutcome } from '../../chat-model/turn-outcomes.ts';
import {
  aggregateTurnErrorTrace,
  aggregateTurnWarnings,
  resolveTurnRun,
  type TurnTraceSummary,
} from '../../chat-model/turn-status.ts';
import type { ChatTurn } from '../../chat-model/turns.ts';
import styles from './turn-notices.module.css';

interface TurnNoticeProps {
  turn: ChatTurn;
  run?: ChatRun;
  persisted?: ChatRunOutcome;
}

/** The error of a failed turn. */
export function TurnError({ turn, run, persisted }: TurnNoticeProps) {
  const failure = aggregateTurnErrorTrace(turn) ?? runFailure(turn, run, persisted);
  if (!failure) return null;
  const { friendly, rawDetails, riskRejected } = failure;
  return (
    <div
      className={styles.notice}
      data-kind={riskRejected ? 'warning' : 'error'}
      role={run && 'alert'}
      data-testid="chat-error"
    >
      {riskRejected ? <ShieldAlert /> : <CircleAlert />}
      <div className={styles.text}>
        {friendly}
        {rawDetails && !friendly.includes(rawDetails) && (
          <details>
            <summary>详情</summary>
            <pre>{rawDetails}</pre>
          </details>
        )}
      </div>
    </div>
  );
}

function runFailure(
  turn: ChatTurn,
  run: ChatRun | undefined,
  persisted: ChatRunOutcome | undefined,
): TurnTraceSummary | undefined {
  const state = resolveTurnRun(turn, run, persisted);
  if (state?.status !== 'error') return undefined;
  const rawDetails = (run && resolveErrorInfo(run)) || state.error || '';
  const riskRejected = run?.riskRejected ?? persisted?.riskRejected;
  return { count: 1, friendly: riskRejected ? rawDetails : friendlyModelError(rawDetails), rawDetails, riskRejected };
}

/** Errors from which the agent recovered. */
export function TurnWarnings({ turn }: Pick<TurnNoticeProps, 'turn'>) {
  const warnings = aggregateTurnWarnings(turn);
  if (!warnings) return null;
  return (
    <div className={styles.notice} data-kind="quiet" title={warnings.rawDetails} data-testid="chat-warning">
      <TriangleAlert />
      <div className={styles.text}>
        {warnings.friendly}
        {warnings.count > 1 && `（${warnings.count} 次）`}
      </div>
    </div>
  );
}
