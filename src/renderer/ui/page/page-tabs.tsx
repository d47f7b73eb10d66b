import { Tabs } from '@base-ui/react/tabs';
import type { ReactNode } from 'react';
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
  return (
    <Tabs.Root value={value} onValueChange={onChange}>
      <div className={styles.row}>
        <Tabs.List className={styles.list} aria-label={label}>
          {tabs.map((tab) => (
            <Tabs.Tab key={tab.id} className={styles.tab} value={tab.id}>
              {tab.label}
            </Tabs.Tab>
          ))}
        </Tabs.List>
        {actions}
      </div>
      <Tabs.Panel value={value} tabIndex={-1} className={styles.panel}>
        {children}
      </Tabs.Panel>
    </Tabs.Root>
  );
}
