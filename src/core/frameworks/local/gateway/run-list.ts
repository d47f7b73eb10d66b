import { Worker } from 'node:worker_threads';
import type { CronRun } from '#shared/cron/cron';
import type { RunSelection } from '#shared/cron/select-runs';

/** Parses the frame of a long run list in a thread, which returns only the wanted runs. The frame can't be used again. */
export function selectRunsInThread(program: string, frame: Buffer, wanted: RunSelection): Promise<CronRun[]> {
  return new Promise((resolve, reject) => {
    const canMove = frame.byteLength === frame.buffer.byteLength;
    const transferList = canMove ? [frame.buffer as ArrayBuffer] : [];
    const thread = new Worker(program, { workerData: { frame, wanted }, transferList });
    thread.once('message', resolve);
    thread.once('error', reject);
  });
}
