import type { CompactionMark, CompactStats } from '#shared/chat/chat';
import { compactSummary, compactTooltip } from './compact-texts.ts';
import styles from './compact-divider.module.css';

/** Marks where the agent compacted the earlier context into a summary. */
export function CompactDivider({ stats }: { stats: CompactStats | undefined }) {
  return (
    <div className={styles.divider} title={compactTooltip(stats)} data-testid="chat-compact">
      {compactSummary(stats)}
    </div>
  );
}

/** Shows a compaction of the running turn. */
export function CompactionDivider({ mark }: { mark: CompactionMark }) {
  if (mark.status !== 'compressing' && mark.status !== 'failed') return <CompactDivider stats={mark} />;
  return (
    <div className={styles.divider} data-status={mark.status} role="status" data-testid="chat-compact">
      <span>{mark.status === 'failed' ? '上下文压缩已达上限，建议开始新对话或减少上下文' : '正在压缩上下文…'}</span>
    </div>
  );
}
