import type { Terminal } from '@xterm/xterm';
import type { ZarnApi } from '#shared/bridge/contract';
import type { FolderOwner } from '#shared/bridge/files';
import type { OpenTerminal } from '#shared/bridge/terminal';
import { errorCode } from '#shared/lib/errors';

const CTRL_C = '\x03';
const BACKSPACE = '\x7f';

const ignore = () => undefined;

interface ShellSession {
  /** Resolves to whether a program runs in the shell. */
  isBusy(): Promise<boolean>;
  /** Ends the shell. */
  detach(): void;
}

/** Connects the screen to a shell in the owner's folder. */
export function attachShell(screen: Terminal, shells: ZarnApi['terminal'], owner: () => FolderOwner): ShellSession {
  let shell: OpenTerminal | undefined;
  let isOpening = false;
  let isDetached = false;
  let line: string[] = [];
  /** What the user types while the shell is being opened. */
  let early = '';

  const write = (text: string) => void (shell && shells.write(shell.id, text).catch(ignore));
  const resize = () => void (shell && shells.resize(shell.id, screen.cols, screen.rows).catch(ignore));
  const offerRestart = (reason: string) => screen.write(`\r\n[终端] ${reason}，按回车键重新打开\r\n`);

  async function open(): Promise<void> {
    isOpening = true;
    try {
      shell = await shells.open(owner());
      if (isDetached) return await shells.close(shell.id);
      screen.options.convertEol = !shell.pty;
      resize();
      enter(early);
    } catch (error) {
      if (!isDetached) offerRestart(errorCode(error) && error instanceof Error ? error.message : '无法启动');
    } finally {
      isOpening = false;
      early = '';
    }
  }

  const enter = (input: string) => (shell!.pty ? write : editLine)(input);

  /** A shell on pipes neither echoes nor edits its input. */
  function editLine(input: string): void {
    if (input.startsWith('\x1b')) return;
    for (const key of input) {
      if (key === '\r' || key === CTRL_C) {
        screen.write('\r\n');
        write(key === CTRL_C ? key : `${line.join('')}\n`);
        line = [];
      } else if (key === BACKSPACE) {
        const removed = line.pop();
        if (removed) screen.write('\b \b'.repeat(removed >= '\u2e80' ? 2 : 1));
      } else if (key >= ' ') {
        line.push(key);
        screen.write(key);
      }
    }
  }

  screen.onResize(resize);
  screen.onData((input) => {
    if (shell) enter(input);
    else if (isOpening) early += input;
    else if (input === '\r') void open();
  });
  const stopData = shells.onData(({ id, text }) => id === shell?.id && screen.write(text));
  const stopExit = shells.onExit(({ id, exitCode }) => {
    if (id !== shell?.id) return;
    shell = undefined;
    offerRestart(`进程已退出（退出码 ${exitCode}）`);
  });
  void open();

  return {
    isBusy: async () => shell !== undefined && shells.isBusy(shell.id),
    detach() {
      isDetached = true;
      stopData();
      stopExit();
      if (shell) shells.close(shell.id).catch(ignore);
    },
  };
}
