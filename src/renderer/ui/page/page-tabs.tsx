import { Tabs } from '@base-ui/react/tabs';
import { ChevronLeft, ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from '../icon-button.tsx';
import { useSideScroll } from '../use-side-scroll.ts';
import styles from './page-tabs.module.css';

interface PageTabsProps<Id extends string> {
  label: string;
  tabs: readonly { id: Id; label: ReactNode }[];
  value: Id;
  onChange(id: Id): void;
  /** Controls at the far end of the tab row. */
  actions?: ReactNode;
  /** The content of the chosen tab. */
  children: ReactNode;
}

export function PageTabs<Id extends string>({ label, tabs, value, onChange, actions, children }: PageTabsProps<Id>) {
  const { ref, overflows, canGoBack, canGoOn, scroll } = useSideScroll(tabs.length);
  return (
    <Tabs.Root value={value} onValueChange={onChange}>
      <div className={styles.row}>
        {overflows && (
          <IconButton icon={ChevronLeft} label="向左滚动" disabled={!canGoBack} onClick={() => scroll(-1)} />
        )}
        <Tabs.List ref={ref} className={styles.list} aria-label={label}>
          {tabs.map((tab) => (
            <Tabs.Tab key={tab.id} className={styles.tab} value={tab.id}>
              {tab.label}
            </Tabs.Tab>
          ))}
        </Tabs.List>
        {overflows && <IconButton icon={ChevronRight} label="向右滚动" disabled={!canGoOn} onClick={() => scroll(1)} />}
        {actions}
      </div>
      <Tabs.Panel value={value} tabIndex={-1} className={styles.panel}>
        {children}
      </Tabs.Panel>
    </Tabs.Root>
  );
}
