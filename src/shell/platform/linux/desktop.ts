import { spawn } from 'node:child_process';
import { ZarnError } from '#shared/lib/errors';
import { runTool } from '../run-tool.ts';
import { findWindow } from './windows.ts';

// On some desktops xdg-open runs until the opened program exits.
const OPENER_TIMEOUT_MS = 3000;

/** Opens a file, folder or URL with the default program. */
export function openWithDesktop(target: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const opener = spawn('xdg-open', [target], { stdio: 'ignore', detached: true });
    const timer = setTimeout(resolve, OPENER_TIMEOUT_MS);
    const fail = (cause: Error) =>
      reject(new ZarnError('无法打开：系统中没有能打开它的程序', 'OPEN_FAILED', { cause }));
    opener.on('error', fail);
    opener.on('exit', (code) => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else fail(new Error(`xdg-open ended with code ${code}`));
    });
    opener.unref();
  });
}

const DIALOG_CLOSED = 1;
const NO_DISPLAY = 'cannot open display';

export async function selectDirectory(startPath?: string, windowPid?: number): Promise<string | null> {
  return showFileDialog(['--directory'], startPath, windowPid);
}

export async function selectFiles(startPath?: string, windowPid?: number): Promise<string[]> {
  return (await showFileDialog(['--multiple', '--separator=\n'], startPath, windowPid))?.split('\n') ?? [];
}

/** Shows an error that the user can't read in a terminal. */
export async function showError(title: string, text: string): Promise<void> {
  if (process.stderr.isTTY) return;
  await runTool('zenity', ['--error', '--no-markup', `--title=${title}`, `--text=${text}`])
    .catch(() => runTool('notify-send', ['--', title, text]))
    .catch(() => undefined);
}

async function showFileDialog(kind: string[], startPath?: string, windowPid?: number): Promise<string | null> {
  const window = windowPid && (await findWindow(windowPid).catch(() => undefined));
  // Keeps the dialog in front of the window.
  if (window) kind = [...kind, '--modal', `--attach=${Number(window)}`];
  // The trailing slash opens the folder itself instead of selecting it in its parent.
  const start = startPath ? [`--filename=${startPath.replace(/\/*$/, '/')}`] : [];
  const { code, stdout, stderr } = await runTool('zenity', ['--file-selection', ...kind, ...start]);
  if (code === DIALOG_CLOSED && !stderr.includes(NO_DISPLAY)) return null;
  if (code !== 0) throw new Error(stderr.trim() || `zenity ended with code ${code}`);
  return stdout.replace(/\n$/, '');
}

/** xclip leaves a process behind that serves the text, so its output can't be waited for. */
export function writeClipboardText(text: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const xclip = spawn('xclip', ['-selection', 'clipboard'], { stdio: ['pipe', 'ignore', 'ignore'] });
    xclip.on('error', reject);
    xclip.on('exit', (code) => (code === 0 ? resolve() : reject(new Error(`xclip ended with code ${code}`))));
    xclip.stdin.on('error', () => undefined).end(text);
  });
}
