import { type HTMLAttributes, type ReactNode, createContext, useState } from 'react';
import { NavLink } from 'react-router-dom';
import styles from './page-frame.module.css';

/** The element that scrolls the page, for lists that draw only their visible rows. */
export const PageScroller = createContext<HTMLElement | null>(null);

interface PageFrameProps extends Omit<HTMLAttributes<HTMLDivElement>, 'title'> {
  title: ReactNode;
  /** Pages that share this heading. All of them are shown as links, and `title` names the current one. */
  siblings?: { title: string; path: string; icon?: ReactNode }[];
  /** Goes before the title, such as a back button. */
  before?: ReactNode;
  lead?: ReactNode;
  actions?: ReactNode;
}

export function PageFrame({ title, siblings, before, lead, actions, children, ...props }: PageFrameProps) {
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const heading = (
    <h1 key="current" ref={takeLostFocus} tabIndex={-1}>
      {siblings?.find((page) => page.title === title)?.icon}
      {title}
    </h1>
  );
  return (
    <div {...props} ref={setScroller} className={styles.page}>
      <div className={styles.content}>
        <div className={styles.top}>
          {before}
          {siblings?.map((page) =>
            page.title === title ? (
              heading
            ) : (
              <NavLink key={page.path} className={styles.sibling} to={page.path}>
                {page.icon}
                {page.title}
              </NavLink>
            ),
          ) ?? heading}
          <div className={styles.actions}>{actions}</div>
        </div>
        <p className={styles.lead}>{lead}</p>
        <PageScroller value={scroller}>{children}</PageScroller>
      </div>
    </div>
  );
}

/** The button that led here has gone with its page. */
function takeLostFocus(heading: HTMLElement | null): void {
  if (document.activeElement === document.body) heading?.focus({ preventScroll: true });
}

export function PageSection({ title, action, children }: { title: string; action?: ReactNode; children: ReactNode }) {
  return (
    <section className={styles.section} aria-label={title}>
      <div className={styles.sectionHead}>
        <h2>{title}</h2>
        {action}
      </div>
      {children}
    </section>
  );
}
