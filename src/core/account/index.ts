export { type Account, type AccountDeps, createAccount } from './create-account.ts';
export { BillingService } from './billing/billing-service.ts';
export { billingTraceId } from './billing/trace-id.ts';
export { type AuthHandlersDeps, createAuthHandlers } from './handlers.ts';
export type { CredentialLocker } from './credential-locker.ts';
export type { ShowSignIn } from './login.ts';
export { createSafety, type Safety } from './safety/create-safety.ts';
export type { BehaviorReply, BehaviorSecurityService } from './safety/behavior-security.ts';
export type { FileDescription, RiskControlService } from './safety/risk-control.ts';
export { SecureStore } from './secure-store.ts';
export { sessionUid } from './session.ts';
export {
  buildMarketHeaders,
  callWithMarketAuth,
  resolveMarketAuth,
  type MarketAccount,
  type MarketAuth,
} from './market/market-auth.ts';
export { terminalInfo } from './market/terminal-info.ts';
export { tryTwice } from './market/try-twice.ts';
