import { type LucideIcon, Search } from 'lucide-react';
import { Link, useLocation } from 'react-router-dom';
import styles from './page-links.module.css';

export interface PageLink {
  path: string;
  label: string;
  icon: LucideIcon;
}

/** Routes that belong to another page's row. */
const ALSO_ACTIVE_ON: Record<string, string[]> = { '/skills': ['/connectors'] };

export function PageLinks({ links, onSearch }: { links: readonly PageLink[]; onSearch(): void }) {
  return (
    <nav className={styles.links} aria-label="页面">
      <button
        type="button"
        className={styles.link}
        aria-haspopup="dialog"
        aria-keyshortcuts="Control+F"
        onClick={onSearch}
      >
        <Search />
        <span>搜索</span>
      </button>
      {links.map((link) => (
        <NavItem key={link.path} {...link} />
      ))}
    </nav>
  );
}

function NavItem({ path, label, icon: Icon }: PageLink) {
  const { pathname } = useLocation();
  const isActive = [path, ...(ALSO_ACTIVE_ON[path] ?? [])].some((route) => `${pathname}/`.startsWith(`${route}/`));
  return (
    <Link to={path} className={styles.link} aria-current={isActive ? 'page' : undefined} draggable={false}>
      <Icon />
      <span>{label}</span>
    </Link>
  );
}
