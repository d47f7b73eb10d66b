import { operation, push } from './define.ts';
import type { FolderOwner } from './files.ts';

export interface OpenTerminal {
  id: string;
  cwd: string;
  /** Whether the shell runs on a pseudo-terminal. */
  pty: boolean;
}

/** Shells in a workspace folder. They are closed when the page that opened them unloads. */
export const terminal = {
  open: operation<(owner: FolderOwner) => Promise<OpenTerminal>>(),
  write: operation<(terminalId: string, text: string) => Promise<void>>(),
  resize: operation<(terminalId: string, columns: number, rows: number) => Promise<void>>(),
  /** Whether a program runs in the terminal. */
  isBusy: operation<(terminalId: string) => Promise<boolean>>(),
  close: operation<(terminalId: string) => Promise<void>>(),

  data: push<{ id: string; text: string }>(),
  exit: push<{ id: string; exitCode: number }>(),
};
