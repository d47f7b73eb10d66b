import type { MouseEvent } from 'react';
import type { CronRun } from '#shared/cron/cron';
import { formatRunClock, runStateOf, runStatusLabel, runSummaryOf } from '#shared/cron/run-texts';
import { type MarkdownComponents, MarkdownComponentsContext } from '../../markdown/markdown-components.ts';
import { MemoMarkdown } from '../../markdown/memo-markdown.tsx';
import { openInBrowser } from '../../store/open-in-browser.ts';
import { NO_SUMMARY, cronRunDisplayName, formatDuration, httpHref } from './run-model.ts';
import styles from './runs.module.css';

const COMPONENTS: MarkdownComponents = {
  link(href, children) {
    const address = httpHref(href);
    if (!address) return <span title={href}>{children}</span>;
    const open = (event: MouseEvent) => {
      event.preventDefault();
      if (event.button <= 1) openInBrowser(address);
    };
    return (
      <a href={address} onClick={open} onAuxClick={open}>
        {children}
      </a>
    );
  },
};

/** A run's heading and whole summary, as the preview card and the detail dialog show them. */
export function RunSummary({ run }: { run: CronRun }) {
  const duration = formatDuration(run.startedAt, run.finishedAt);
  const summary = runSummaryOf(run);
  const state = runStateOf(run);
  return (
    <>
      <div className={styles.head}>
        <h2>{cronRunDisplayName(run.taskName)}</h2>
        <p>
          {formatRunClock(run.startedAt)} ·{' '}
          <span className={styles.status} data-status={state}>
            {runStatusLabel(state)}
          </span>
          {duration && ` · 耗时 ${duration}`}
        </p>
      </div>
      <div className={styles.body} tabIndex={0}>
        {summary ? <CronRunMarkdown text={summary} /> : NO_SUMMARY}
      </div>
    </>
  );
}

function CronRunMarkdown({ text }: { text: string }) {
  return (
    <MarkdownComponentsContext value={COMPONENTS}>
      <MemoMarkdown text={text} isGrowing={false} />
    </MarkdownComponentsContext>
  );
}
