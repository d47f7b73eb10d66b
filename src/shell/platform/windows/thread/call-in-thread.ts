import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { WaitingCalls } from './main.ts';

/** Each call gets a thread of its own, so that one that waits for the user holds up nothing else. */
export function callInThread<Name extends keyof WaitingCalls>(
  name: Name,
  ...args: Parameters<WaitingCalls[Name]>
): Promise<ReturnType<WaitingCalls[Name]>> {
  return new Promise((resolve, reject) => {
    const program = join(import.meta.dirname, '../workers/windows-thread.js');
    const thread = new Worker(program, { workerData: { name, args } });
    thread.once('message', resolve);
    thread.once('error', reject);
  });
}
