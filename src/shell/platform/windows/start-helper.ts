import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { join } from 'node:path';
import type { HelperTask } from './helper/protocol.ts';

const RETRY_DELAY_MS = 100;

/** Starts `helper/main.ts`. It ends when its standard input closes. Throws if Windows refuses to start it. */
export function startHelper(task: HelperTask): ChildProcessWithoutNullStreams {
  const program = join(import.meta.dirname, '../workers/desktop-helper.js');
  const start = () => spawn(process.execPath, [program, JSON.stringify(task)], { windowsHide: true });
  let helper: ChildProcessWithoutNullStreams;
  try {
    helper = start();
  } catch {
    // Windows may refuse for a moment, for example while a virus scanner reads the program.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RETRY_DELAY_MS);
    helper = start();
  }
  helper.stdin.on('error', () => undefined);
  return helper;
}
