export { type Account, type AccountDeps, createAccount } from './create-account.ts';
export { createBillingHandlers } from './billing/bridge.ts';
export { BillingService } from './billing/billing-service.ts';
export { billingTraceId } from './billing/trace-id.ts';
export { type AuthHandlersDeps, createAuthHandlers } from './bridge.ts';
export type { CredentialLocker } from './credential-locker.ts';
export type { ShowSignIn } from './login.ts';
export { SecureStore } from './secure-store.ts';
export { sessionUid } from './session.ts';
