import { runTool, toolOutput } from '../run-tool.ts';

const TIMEOUT_MS = 3000;

/** Returns the id of the process's window. Rejects without wmctrl. */
export async function findWindow(pid: number): Promise<string | undefined> {
  const windows = await toolOutput('wmctrl', ['-lp'], { timeoutMs: TIMEOUT_MS });
  const rows = windows.split('\n').map((line) => line.split(/\s+/));
  return rows.find(([, , owner]) => owner === String(pid))?.[0];
}

export async function demandAttention(pid: number): Promise<void> {
  const id = await findWindow(pid);
  if (id) await runTool('wmctrl', ['-i', '-r', id, '-b', 'add,demands_attention'], { timeoutMs: TIMEOUT_MS });
}

/** Also shows the virtual desktop that has the window. */
export async function activateWindow(pid: number): Promise<void> {
  const id = await findWindow(pid).catch(() => undefined);
  if (id) await runTool('wmctrl', ['-i', '-a', id], { timeoutMs: TIMEOUT_MS }).catch(() => undefined);
}
