import { useUpdateState } from './use-update-state.ts';
import styles from './update-badge.module.css';

/** The dot shown on controls that lead to an available update. */
export function UpdateBadge() {
  return useUpdateState()?.badge && <i className={styles.badge} role="img" aria-label="有新版本" />;
}
