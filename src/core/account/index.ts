export { createAccount } from './create-account.ts';
export { billingTraceId } from './billing/trace-id.ts';
export { createAuthHandlers } from './handlers.ts';
export type { CredentialLocker } from './credential-locker.ts';
export { createSafety } from './safety/create-safety.ts';
export type { FileDescription, RiskControlService } from './safety/risk-control.ts';
export { SecureStore, openUserStore } from './secure-store.ts';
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
export { riskFileKind } from './safety/file-kind.ts';
