import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { join } from 'node:path';
import type { HelperTask } from './helper/protocol.ts';

/** Starts `helper/main.ts`. It ends when its standard input closes. Throws if Windows refuses to start it. */
export function startHelper(task: HelperTask): ChildProcessWithoutNullStreams {
  const program = join(import.meta.dirname, '../workers/desktop-helper.js');
  const helper = spawn(process.execPath, [program, JSON.stringify(task)], { windowsHide: true });
  helper.stdin.on('error', () => undefined);
  return helper;
}
