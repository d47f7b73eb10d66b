import type { CompactStats } from '#shared/chat/chat';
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
