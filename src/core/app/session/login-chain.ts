import type { BillingService } from '#core/account';
import { type Log, formatError, setActiveDeviceUid } from '#core/base';
import type { AppUpdateService } from '#core/updates';
import type { AuthStatus } from '#shared/account/account';
import type { RuntimeHealth } from '#shared/agent/runtime';

export interface LoginChainDeps {
  log: Log;
  runtime: {
    ensureRunning(): Promise<RuntimeHealth>;
    clearLoginUid(): Promise<void>;
  };
  frameworks: { connectRezuveVoviz(): Promise<boolean> };
  locker: { clear(): Promise<void> };
  billing: Pick<BillingService, 'recoverInflight' | 'refresh' | 'reset'>;
  updates: Pick<AppUpdateService, 'checkOnLogin'>;
}

/** Brings the services in line with the account whenever its status changes. */
export function createLoginChain(deps: LoginChainDeps) {
  const { log, runtime, frameworks, locker, billing, updates } = deps;
  let generation = 0;
  let hadAuthenticatedSession = false;

  /** All of it begins at once: what the next account sets comes after it, however slow the store is. */
  const clearAccount = async () => {
    setActiveDeviceUid(null);
    billing.reset();
    await Promise.all([locker.clear(), runtime.clearLoginUid()]);
  };

  return async (status: { phase: AuthStatus['phase'] }): Promise<void> => {
    const started = ++generation;
    log.info(`[auth-chain] 登录态联动开始: phase=${status.phase}`);
    try {
      if (status.phase === 'anonymous') await clearAccount();
      if (status.phase !== 'authenticated') return;
      // The first one comes soon after the start, which has a check of its own.
      if (hadAuthenticatedSession) updates.checkOnLogin();
      hadAuthenticatedSession = true;
      void billing.recoverInflight().catch((error: unknown) => log.warn(`计费崩溃补偿失败: ${formatError(error)}`));
      void billing.refresh();
      await runtime.ensureRunning();
      if (started !== generation) return;
      if (await frameworks.connectRezuveVoviz()) log.info('框架连接成功（本地 RezuveVoviz AgentServer）');
    } catch (error) {
      log.warn(`登录态变化处理失败: ${formatError(error)}`);
    }
  };
}
