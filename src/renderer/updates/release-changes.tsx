import type { ChangelogRelease } from '#shared/desktop/updates';
import styles from './release-changes.module.css';

export function ReleaseChanges({ release }: { release: ChangelogRelease }) {
  return (
    <ul className={styles.changes}>
      {release.items.map(({ title, description }, index) => (
        <li key={index}>
          {title}
          {description && <p className={styles.description}>{description}</p>}
        </li>
      ))}
    </ul>
  );
}
