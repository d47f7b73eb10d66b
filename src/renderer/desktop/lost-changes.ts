import { useEffect } from 'react';
import { useToastStore } from '../store/index.ts';
import { readStored, writeStored } from '../store/page-storage.ts';
import { useUnsavedTabs } from '../store/unsaved-tabs.ts';

const KEY = 'zarn.unsaved-documents';

/** Names the documents that had unsaved changes when the page was reloaded, as after running out of memory. */
export function useLostChanges(): void {
  useEffect(() => {
    const lost = readStored(sessionStorage, KEY);
    if (Array.isArray(lost) && lost.length > 0) {
      const names = lost.map((name) => `「${name}」`).join('');
      useToastStore.getState().showLastingToast(`窗口重新载入了，${names}里没保存的修改已丢失`);
    }
    function noteUnsaved(): void {
      const tabs = Object.values(useUnsavedTabs.getState());
      writeStored(
        sessionStorage,
        KEY,
        tabs.flatMap((tab) => ('save' in tab ? [tab.name] : [])),
      );
    }
    noteUnsaved();
    return useUnsavedTabs.subscribe(noteUnsaved);
  }, []);
}
