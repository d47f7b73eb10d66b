import { operation, push } from './define.ts';

export interface PickRequest {
  id: string;
  kind: 'directory' | 'files';
  startPath: string;
}

export const window = {
  isMaximized: operation<() => Promise<boolean>>(),
  toggleMaximize: operation<(maximize?: boolean) => Promise<boolean>>(),
  minimize: operation<() => Promise<void>>(),
  close: operation<() => Promise<void>>(),
  /** Returns whether closing the window quits. If so, the page can then refuse a close in `beforeunload`. */
  prepareCloseGuard: operation<() => Promise<boolean>>(),
  /** While set, the page can refuse a close, and quitting from the tray sends `quitRequested` instead. */
  setUnsavedChanges: operation<(hasUnsaved: boolean) => Promise<void>>(),
  /** While there are any, a shutdown of the system asks first. */
  noteUnsavedDocuments: operation<(names: string[]) => Promise<void>>(),
  /** Returns once which documents had unsaved changes when the last window ended without a question. */
  takeLostDocuments: operation<() => Promise<string[]>>(),
  /** Lets the page list the installed fonts without a question from the browser. */
  allowLocalFonts: operation<() => Promise<void>>(),
  /** Pastes into the focused field, as Ctrl+V does. The page itself may not. */
  paste: operation<() => Promise<void>>(),
  /** Replies to `pickRequested`. An empty list cancels. */
  finishPick: operation<(id: string, paths: string[]) => Promise<void>>(),
  /** Leaves the dock's state with the core, which outlives a window that is closed to the tray. */
  keepDockState: operation<(json: string) => Promise<void>>(),
  /** Returns that state once, and only to a window that has opened again. */
  takeDockState: operation<() => Promise<string | null>>(),

  maximizeChanged: push<boolean>(),
  /** The user tried to close the window, and the page refused. */
  closeRequested: push<null>(),
  /** The user chose to quit from the tray while the page has unsaved changes. */
  quitRequested: push<null>(),
  /** The system has no file dialog, so the page shows its own. */
  pickRequested: push<PickRequest>(),
};
