import { type Feature, type Log, formatError } from '#core/base';
import type { AuthStatus } from '#shared/account/account';

/** Returns the auth status listener that runs the features' `onSignIn` and `onSignOut` hooks. */
export function createLoginChain(features: readonly Feature[], log: Log) {
  let current: AbortController | undefined;

  return async ({ phase }: Pick<AuthStatus, 'phase'>): Promise<void> => {
    if (phase !== 'authenticated') features.forEach((feature) => feature.invalidateSession?.());
    current?.abort();
    current = new AbortController();
    const { signal } = current;
    log.info(`[auth-chain] 登录态联动开始: phase=${phase}`);
    // All hooks start at once, so a slow sign-out hook can't make a later one clear the next account's state.
    await Promise.all(
      features.map(async (feature) => {
        try {
          if (phase === 'anonymous') await feature.onSignOut?.();
          if (phase === 'authenticated') await feature.onSignIn?.(signal);
        } catch (error) {
          log.warn(`登录态变化处理失败: ${formatError(error)}`);
        }
      }),
    );
  };
}
