import type { Log } from '#core/base';

function describe(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error);
}

/**
 * Logs unhandled rejections and carries on. After an uncaught exception the core's state is unknown, so the returned
 * promise rejects with it and the caller quits.
 */
export function watchUncaughtErrors(log: Pick<Log, 'error'>, source: NodeJS.EventEmitter = process): Promise<never> {
  source.on('unhandledRejection', (reason) => log.error(`[crash] 未处理的异步错误（继续运行）: ${describe(reason)}`));
  const crashed = new Promise<never>((_resolve, reject) => {
    source.on('uncaughtException', (error) => {
      log.error(`[crash] 未捕获的异常，应用即将退出: ${describe(error)}`);
      reject(error);
    });
  });
  // The caller may not be waiting for it yet.
  crashed.catch(() => undefined);
  return crashed;
}
