import { randomUUID } from 'node:crypto';
import type { OpenTerminal } from '#shared/bridge/terminal';
import { ZarnError } from '#shared/lib/errors';
import type { Platform } from '#shell';
import { resolveExistingDir } from '../existing-dir.ts';
import { buildTerminalEnv } from './terminal-env.ts';
import { type WorkspaceShell, loadShellStarter } from './workspace-shell.ts';

export interface WorkspaceTerminalDeps {
  platform: Pick<Platform, 'path' | 'terminal' | 'childrenLeadGroups' | 'killTree'>;
  /** The folders of the bundled programs. */
  getProvidedDirs(): string[];
}

export interface TerminalHooks {
  onData(terminalId: string, text: string): void;
  onExit(terminalId: string, exitCode: number): void;
}

const CTRL_C = '\x03';

/** Manages the shells opened in the user's folders. */
export class WorkspaceTerminal {
  readonly #deps: WorkspaceTerminalDeps;
  readonly #shells = new Map<string, WorkspaceShell>();
  /** Aborted by `closeAll` to cancel terminals that are still opening. */
  #opening = new AbortController();

  constructor(deps: WorkspaceTerminalDeps) {
    this.#deps = deps;
  }

  /** No hook is called before the promise resolves. */
  async open(folder: string, hooks: TerminalHooks): Promise<OpenTerminal> {
    const { platform, getProvidedDirs } = this.#deps;
    const { signal } = this.#opening;
    const cwd = await resolveExistingDir(folder);
    const env = await buildTerminalEnv(cwd, platform, getProvidedDirs());
    const startShell = await loadShellStarter(platform);
    const mounted = await platform.terminal.mountFolder?.(cwd);
    if (signal.aborted) {
      mounted?.release();
      throw closed();
    }

    const id = randomUUID();
    const shell = startShell(
      { ...platform.terminal.resolveWorkspaceShell(), cwd: mounted?.path ?? cwd, env },
      {
        onData: (text) => hooks.onData(id, text),
        onExit: (exitCode) => {
          mounted?.release();
          this.#shells.delete(id);
          hooks.onExit(id, exitCode);
        },
      },
    );
    this.#shells.set(id, shell);
    return { id, cwd, pty: shell.pty };
  }

  /** Ctrl-C interrupts the running command without ending the shell. A pseudo-terminal does that itself. */
  write(id: string, text: string): void {
    const { interruptProcessChildren } = this.#deps.platform.terminal;
    const shell = this.#shells.get(id);
    if (!shell) throw closed();
    if (interruptProcessChildren && shell.pid && !shell.pty && text.includes(CTRL_C)) {
      interruptProcessChildren(shell.pid);
      if (text === CTRL_C) return;
    }
    if (!shell.write(text)) throw closed();
  }

  resize(id: string, columns: number, rows: number): void {
    this.#shells.get(id)?.resize?.(columns, rows);
  }

  /** Whether closing the terminal would end a program that the user has started there. */
  isBusy(id: string): boolean {
    const pid = this.#shells.get(id)?.pid;
    return pid !== undefined && this.#deps.platform.terminal.hasProcessChildren(pid);
  }

  /** Kills the shell's whole process tree. */
  async close(id: string): Promise<void> {
    const shell = this.#shells.get(id);
    this.#shells.delete(id);
    if (shell?.pid) await this.#deps.platform.killTree(shell.pid);
  }

  async closeAll(): Promise<void> {
    this.#opening.abort();
    this.#opening = new AbortController();
    await Promise.all([...this.#shells.keys()].map((id) => this.close(id)));
  }
}

function closed(): ZarnError {
  return new ZarnError('终端已关闭', 'TERMINAL_CLOSED');
}
