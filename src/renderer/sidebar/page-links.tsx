import type { LucideIcon } from 'lucide-react';
import { NavLink } from 'react-router-dom';
import styles from './page-links.module.css';

export interface PageLink {
  path: string;
  label: string;
  icon: LucideIcon;
}

export function PageLinks({ links }: { links: readonly PageLink[] }) {
  if (links.length === 0) return null;
  return (
    <nav className={styles.links} aria-label="页面">
      {links.map(({ path, label, icon: Icon }) => (
        <NavLink key={path} to={path} className={styles.link} draggable={false}>
          <Icon />
          <span>{label}</span>
        </NavLink>
      ))}
    </nav>
  );
}
