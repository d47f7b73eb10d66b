import { useMemo } from 'react';
import type { CronRun } from '#shared/cron/cron';
import { type RunState, formatRunClock, runStateOf, runStatusLabel, runSummaryOf } from '#shared/cron/run-texts';
import { cronRunDisplayName, formatDuration, previewRunSummary } from './run-model.ts';
import styles from './runs.module.css';

const GLYPHS: Record<RunState, string> = { success: '✓', failed: '✕', stopped: '■', running: '●', pending: '●' };

interface TimelineRowProps {
  run: CronRun;
  isLast: boolean;
  showTaskName: boolean;
  onPreview(run: CronRun, anchor: HTMLElement): void;
  onPreviewEnd(): void;
  onActivate(run: CronRun): void;
}

export function TimelineRow(props: TimelineRowProps) {
  const { run, isLast, showTaskName, onPreview, onPreviewEnd, onActivate } = props;
  const state = runStateOf(run);
  const duration = formatDuration(run.startedAt, run.finishedAt);
  // The list is drawn again whenever the mouse enters or leaves a run.
  const summary = useMemo(() => previewRunSummary(runSummaryOf(run)), [run]);
  const preview = ({ currentTarget }: { currentTarget: HTMLElement }) => onPreview(run, currentTarget);
  return (
    <li className={styles.row} data-status={state} data-last={isLast}>
      <div className={styles.facts}>
        <span>{formatRunClock(run.startedAt)}</span>
        <span className={styles.status}>
          <StatusDot state={state} />
          {runStatusLabel(state)}
        </span>
        {showTaskName && <span className={styles.taskName}>{cronRunDisplayName(run.taskName)}</span>}
        {duration && <span>耗时 {duration}</span>}
      </div>
      <button
        type="button"
        className={styles.preview}
        onMouseEnter={preview}
        // Not when the focus returns from the run's details, which show the same.
        onFocus={(event) =>
          event.currentTarget.closest('[role="dialog"]')?.contains(event.relatedTarget) && preview(event)
        }
        onMouseLeave={onPreviewEnd}
        onBlur={onPreviewEnd}
        onClick={() => onActivate(run)}
      >
        {summary}
      </button>
    </li>
  );
}

function StatusDot({ state }: { state: RunState }) {
  return <i className={styles.dot} data-glyph={GLYPHS[state]} aria-hidden />;
}
