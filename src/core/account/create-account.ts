import { type Feature, type Logger, type ServiceAddresses, formatError, setActiveDeviceUid } from '#core/base';
import type { AccessZone } from '#shared/account/account';
import { type BridgeHandlers, type Broadcast, IPC } from '#shared/bridge/contract';
import type { Platform } from '#shell';
import { AuthService, type AuthServiceDeps } from './auth-service.ts';
import { type BillingDeps, BillingService } from './billing/billing-service.ts';
import { createBillingHandlers } from './billing/handlers.ts';
import { refreshAccessTokenViaGateway } from './credential-client.ts';
import { CredentialLocker } from './credential-locker.ts';
import { CredentialRenewalService } from './credential-renewal.ts';
import { setTerminalModel } from './market/terminal-info.ts';
import { serviceOrigins } from './services.ts';

export interface AccountDeps extends Pick<AuthServiceDeps, 'dataDir' | 'store' | 'routes' | 'showSignIn'> {
  appVersion: string;
  platform: Platform;
  log: Logger;
  services: ServiceAddresses;
  /** Returns the current access zone. */
  accessZone(): AccessZone;
  broadcast: Broadcast;
  refuseTurn: BillingDeps['refuseTurn'];
}

export interface Account extends Feature {
  auth: AuthService;
  locker: CredentialLocker;
  billing: BillingService;
  handlers: Pick<BridgeHandlers, 'billing'>;
  /** Restores the previous run's sign-in. */
  start(): Promise<void>;
  dispose(): Promise<void>;
}

/** Creates the services for sign-in, the cloud credential and billing. */
export function createAccount(deps: AccountDeps): Account {
  const { platform, log, routes, broadcast } = deps;
  const services = () => ({ ...deps.services, ...deps.services.zones[deps.accessZone()] });

  const auth = new AuthService({
    ...deps,
    services,
    onWebLoginStateChange: (state) => broadcast(IPC.auth.webLoginState, state),
  });
  auth.onStatusChange((status) => broadcast(IPC.auth.event, status));

  const locker = new CredentialLocker({
    ...deps,
    services,
    serviceOrigins: serviceOrigins(deps.services),
    auth,
    onReloginRequiredChange(isRequired) {
      if (isRequired) log.warn('businessCredential 重建被服务端拒绝（登录态 AT 已失效）——广播引导重新登录');
      else log.warn('businessCredential 已恢复可用，「需要重新登录」状态复位');
      broadcast(IPC.auth.reloginRequired, isRequired);
    },
  });
  // Use get(), not ensure(): creating a credential would wait for the token that is being refreshed.
  auth.setGatewayTokenRefresher(async (refreshToken) => {
    const credential = locker.get();
    const uid = locker.getUid();
    if (!credential || !uid) return '';
    const deviceId = await locker.getDeviceId();
    const url = services().gatewayToken;
    return refreshAccessTokenViaGateway({ url, refreshToken, credential, uid, deviceId }, { log, routes });
  });
  log.guard(() => [...auth.collectSecretValuesForLogGuard(), locker.get() ?? '']);

  const billing = new BillingService({ ...deps, locker, services });
  billing.onChanged((snapshot) => broadcast(IPC.billing.changed, snapshot));
  billing.onRoundCost((cost) => {
    broadcast(IPC.billing.roundCost, cost);
    void billing.refresh();
  });

  const renewal = new CredentialRenewalService({ locker, log });
  return {
    auth,
    locker,
    billing,
    handlers: { billing: createBillingHandlers({ billing, platform }) },
    onSignIn() {
      void billing.recoverInflight().catch((error: unknown) => log.warn(`计费崩溃补偿失败: ${formatError(error)}`));
      void billing.refresh();
    },
    onSignOut() {
      setActiveDeviceUid(null);
      billing.reset();
      return locker.clear();
    },
    async start() {
      void platform.systemModel().then(setTerminalModel);
      await auth.init();
      await locker.init();
      renewal.start();
    },
    async dispose() {
      renewal.stop();
      await billing.dispose();
    },
  };
}
