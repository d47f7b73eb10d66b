import { ZarnError } from '#shared/lib/errors';
import type { SheetJobReply, SheetJobs } from '#shared/workbook/grid/protocol';

export type RunJob = <Name extends keyof SheetJobs>(
  name: Name,
  ...args: Parameters<SheetJobs[Name]>
) => Promise<ReturnType<SheetJobs[Name]>>;

/** Runs each job in a worker of its own. Aborting ends the running ones, which then reject. */
export function createJobRunner(signal: AbortSignal): RunJob {
  return async (name, ...args) => {
    signal.throwIfAborted();
    const worker = new Worker(new URL('../../../workers/sheet-editor/main.ts', import.meta.url), { type: 'module' });
    const done = new AbortController();
    try {
      const reply = await new Promise<SheetJobReply>((resolve, reject) => {
        worker.addEventListener('message', ({ data }: MessageEvent<SheetJobReply>) => resolve(data));
        worker.addEventListener('error', ({ message }) => reject(new Error(message || '表格导入模块加载失败')));
        signal.addEventListener('abort', () => reject(new Error('已取消')), { signal: done.signal });
        worker.postMessage({ name, args }, []);
      });
      if ('error' in reply) throw new ZarnError(reply.error, reply.code ?? 'SHEET_JOB_FAILED');
      return reply.result as ReturnType<SheetJobs[typeof name]>;
    } finally {
      done.abort();
      worker.terminate();
    }
  };
}
