import type { ReviewBranchList, ReviewDiffResult, ReviewWatch } from '../files/review.ts';
import type { FolderOwner } from './files.ts';

export interface OpenTerminal {
  id: string;
  cwd: string;
  /** Whether the shell runs on a pseudo-terminal. */
  pty: boolean;
}

/** Shells in the folder of a workspace. They end with the page that opened them. */
export interface TerminalOperations {
  open(owner: FolderOwner): Promise<OpenTerminal>;
  write(terminalId: string, text: string): Promise<void>;
  close(terminalId: string): Promise<void>;
}

export interface TerminalPushes {
  data: { id: string; text: string };
  exit: { id: string; exitCode: number };
}

/** Git in the folder of a workspace. */
export interface ReviewOperations {
  getDiff(owner: FolderOwner): Promise<ReviewDiffResult>;
  listBranches(owner: FolderOwner): Promise<ReviewBranchList>;
  switchBranch(owner: FolderOwner, checkoutRef: string): Promise<void>;
  /** Changes are pushed until the watch is ended; it also ends with the page. */
  watch(owner: FolderOwner): Promise<ReviewWatch>;
  unwatch(watchId: string): Promise<void>;
}

export interface ReviewPushes {
  changed: { watchId: string };
}
