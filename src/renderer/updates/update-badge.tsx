import { useUpdateState } from './use-update-state.ts';
import styles from './update-badge.module.css';

/** The dot on whatever leads to a waiting update. */
export function UpdateBadge() {
  return useUpdateState()?.badge && <i className={styles.badge} role="img" aria-label="有新版本" />;
}
