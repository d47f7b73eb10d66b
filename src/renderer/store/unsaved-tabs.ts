import { create } from 'zustand';
import { fileKey } from '../chat-model/composer-draft.ts';
import { without } from './records.ts';

interface UnsavedTab {
  name: string;
  /** The file on disk that lacks the changes, if there is one. */
  path?: string;
  /** Resolves to whether all changes are saved. Only a web page itself can save what was entered in it. */
  save?(): Promise<boolean>;
  /** Present if it isn't known yet whether there is anything to lose. */
  hasChanges?(): Promise<boolean>;
  /**
   * Present if the changes are safe on this computer, but the cloud lacks them. Saves the tab, uploads its file, and
   * resolves to whether the cloud has it.
   */
  saveToCloud?(): Promise<boolean>;
}

/** The tabs about whose changes the user is asked before they close, by tab id. */
export const useUnsavedTabs = create<Record<string, UnsavedTab>>(() => ({}));

/** Makes closing the tab or the window ask first, until the returned function is called. */
export function holdUnsavedTab(tabId: string, tab: UnsavedTab): () => void {
  useUnsavedTabs.setState({ [tabId]: tab });
  return () => useUnsavedTabs.setState((tabs) => without(tabs, tabId), true);
}

interface FileUse {
  /** The tabs with changes that the files on disk lack. */
  tabIds: string[];
  answer(mayProceed: boolean): void;
}

/** What waits for the user's answer about unsaved files. `UnsavedFileQuestion` asks it. */
export const useWaitingFileUse = create<{ use?: FileUse }>(() => ({}));

/** Call it before files are sent somewhere: their tabs may have newer content. Resolves to false if the user cancels. */
export async function settleUnsavedFiles(paths: readonly string[]): Promise<boolean> {
  const keys = new Set(paths.map(fileKey));
  const tabs = Object.entries(useUnsavedTabs.getState());
  const tabIds = tabs.flatMap(([id, { path }]) => (path && keys.has(fileKey(path)) ? [id] : []));
  if (tabIds.length === 0) return true;
  const mayProceed = await new Promise<boolean>((answer) => useWaitingFileUse.setState({ use: { tabIds, answer } }));
  useWaitingFileUse.setState({ use: undefined });
  return mayProceed;
}
