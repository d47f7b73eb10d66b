import { create } from 'zustand';
import { without } from '../store/records.ts';

interface UnsavedTab {
  name: string;
  /** Resolves to whether all changes are saved. Only a web page itself can save what was entered in it. */
  save?(): Promise<boolean>;
  /** Present if it isn't known yet whether there is anything to lose. */
  hasChanges?(): Promise<boolean>;
}

/** The tabs whose changes would be lost by closing them, by tab id. */
export const useUnsavedTabs = create<Record<string, UnsavedTab>>(() => ({}));

/** Makes closing the tab or the window ask first, until the returned function is called. */
export function holdUnsavedTab(tabId: string, tab: UnsavedTab): () => void {
  useUnsavedTabs.setState({ [tabId]: tab });
  return () => useUnsavedTabs.setState((tabs) => without(tabs, tabId), true);
}
