import { useEffect } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { zarn } from '../bridge/zarn.ts';
import { useAuthStore, useToastStore } from '../store/index.ts';
import { useUnsavedTabs } from '../store/unsaved-tabs.ts';

/** Names the documents whose changes were lost with the last window, and notes those that this one could lose. */
export function useLostChanges(isClosing: boolean): void {
  const isSignedIn = useAuthStore((state) => state.status?.phase === 'authenticated');
  const unsaved = useUnsavedTabs(
    useShallow((tabs) => Object.values(tabs).flatMap((tab) => ('save' in tab ? [tab.name] : []))),
  );
  useEffect(() => {
    const tell = (lost: string[]) => {
      const names = lost.map((name) => `「${name}」`).join('');
      if (names) useToastStore.getState().showLastingToast(`窗口没有正常关闭，${names}里没保存的修改已丢失`);
    };
    if (isSignedIn) zarn.window.takeLostDocuments().then(tell, () => undefined);
  }, [isSignedIn]);
  useEffect(() => {
    // Before it closes, the user has decided about them.
    zarn.window.noteUnsavedDocuments(isClosing ? [] : unsaved).catch(() => undefined);
  }, [isClosing, unsaved]);
}
