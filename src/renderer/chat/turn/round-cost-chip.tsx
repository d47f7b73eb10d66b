import { Gem } from 'lucide-react';
import { formatPoints } from '../../membership/membership.ts';
import styles from './round-cost-chip.module.css';

/** The cost of a turn in points. */
export function RoundCostChip({ cost }: { cost?: number }) {
  if (cost === undefined) return null;
  return (
    <span className={styles.chip} title="本轮对话消耗的点数" data-testid="chat-round-cost">
      <Gem />
      点数消耗 {formatPoints(cost)}
    </span>
  );
}
