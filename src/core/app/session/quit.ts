import { type Log, formatError } from '#core/base';
import { throwTimeout, withTimeout } from '#shared/lib/async';

export interface QuitStep {
  run(): Promise<void>;
  timeoutMs?: number;
}

const APP_QUIT_CLEANUP_TIMEOUT_MS = 10_000;

/** Runs the steps in order. One that fails or hangs can't keep the process, and with it the instance lock, alive. */
export async function runQuitSteps(steps: QuitStep[], log: Pick<Log, 'warn'>): Promise<void> {
  for (const { run, timeoutMs = APP_QUIT_CLEANUP_TIMEOUT_MS } of steps) {
    try {
      await withTimeout(() => run(), timeoutMs, throwTimeout(`超过 ${timeoutMs}ms`));
    } catch (error) {
      log.warn(`退出清理未完成（继续退出）: ${formatError(error)}`);
    }
  }
}
