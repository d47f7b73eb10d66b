import { hasChangesOf, useUnsavedTabs } from '../store/unsaved-tabs.ts';
import styles from './omitted-notice.module.css';

/** Stands above a file while another tab has changes that the file lacks. */
export function UnsavedElsewhere({ path, tabId }: { path: string; tabId?: string }) {
  const isUnsaved = useUnsavedTabs((tabs) =>
    Object.entries(tabs).some(([id, tab]) => id !== tabId && hasChangesOf(tab, path)),
  );
  if (!isUnsaved) return null;
  return (
    <div className={styles.notice} role="note">
      另一个标签页里有未保存的修改，这里看不到
    </div>
  );
}
