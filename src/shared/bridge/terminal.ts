import { operation, push } from './define.ts';
import type { FolderOwner } from './files.ts';

export interface OpenTerminal {
  id: string;
  cwd: string;
  /** Whether the shell runs on a pseudo-terminal. */
  pty: boolean;
}

/** Shells in the folder of a workspace. They end with the page that opened them. */
export const terminal = {
  open: operation<(owner: FolderOwner) => Promise<OpenTerminal>>(),
  write: operation<(terminalId: string, text: string) => Promise<void>>(),
  close: operation<(terminalId: string) => Promise<void>>(),

  data: push<{ id: string; text: string }>(),
  exit: push<{ id: string; exitCode: number }>(),
};
