import { visibleText } from '#shared/lib/visible-text';
import type { Crumb } from './model/browsing.ts';
import styles from './files.module.css';

export function Crumbs({ label, trail, onChange }: { label: string; trail: Crumb[]; onChange(trail: Crumb[]): void }) {
  return (
    <nav className={styles.crumbs} aria-label={label}>
      {trail.map(({ id, name }, index) => (
        <button
          key={id}
          type="button"
          title={visibleText(name)}
          aria-current={index === trail.length - 1 || undefined}
          onClick={() => onChange(trail.slice(0, index + 1))}
        >
          {visibleText(name)}
        </button>
      ))}
    </nav>
  );
}
