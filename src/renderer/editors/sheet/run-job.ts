import { ZarnError } from '#shared/lib/errors';
import type { ImportPhase, SheetJobReply, SheetJobs } from '#shared/workbook/grid/protocol';

export type RunJob = <Name extends keyof SheetJobs>(
  name: Name,
  ...args: Parameters<SheetJobs[Name]>
) => Promise<ReturnType<SheetJobs[Name]>>;

const PATCHER_IDLE_MS = 300_000;

/** Runs each job in a worker of its own, except that the saves share one. Aborting ends the workers, and their jobs reject. */
export function createJobRunner(signal: AbortSignal, onPhase?: (phase: ImportPhase) => void): RunJob {
  /** The worker of the last save waits a while for the next one, which its compiled code makes a quarter faster. */
  let patcher: Worker | undefined;
  let idleTimer: number | undefined;
  signal.addEventListener('abort', () => patcher?.terminate());

  return async (name, ...args) => {
    signal.throwIfAborted();
    const isPatch = name === 'patch';
    const worker =
      (isPatch && patcher) ||
      new Worker(new URL('../../../workers/sheet-editor/main.ts', import.meta.url), { type: 'module' });
    if (isPatch) {
      patcher = undefined;
      clearTimeout(idleTimer);
    }
    const done = new AbortController();
    const listening = { signal: done.signal };
    try {
      const reply = await new Promise<Exclude<SheetJobReply, { phase: string }>>((resolve, reject) => {
        worker.addEventListener(
          'message',
          ({ data }: MessageEvent<SheetJobReply>) => ('phase' in data ? onPhase?.(data.phase) : resolve(data)),
          listening,
        );
        worker.addEventListener(
          'error',
          ({ message }) => reject(new Error(message || '表格导入模块加载失败')),
          listening,
        );
        signal.addEventListener('abort', () => reject(new Error('已取消')), listening);
        worker.postMessage({ name, args }, []);
      });
      if (isPatch && !signal.aborted) {
        patcher = worker;
        // It may hold on to much memory.
        idleTimer = window.setTimeout(() => {
          worker.terminate();
          patcher = undefined;
        }, PATCHER_IDLE_MS);
      }
      if ('error' in reply) throw new ZarnError(reply.error, reply.code ?? 'SHEET_JOB_FAILED');
      return reply.result as ReturnType<SheetJobs[typeof name]>;
    } finally {
      done.abort();
      if (worker !== patcher) worker.terminate();
    }
  };
}
