import { FrameworkError } from '../../errors.ts';

/** Rejects as soon as the signal aborts. The work itself keeps running. */
export function unlessCancelled<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const cancel = () => reject(new FrameworkError('任务已取消', 'CANCELLED'));
    if (signal.aborted) cancel();
    signal.addEventListener('abort', cancel);
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', cancel));
  });
}
