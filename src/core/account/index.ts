export { type Account, type AccountDeps, createAccount } from './create-account.ts';
export { type AuthHandlersDeps, createAuthHandlers } from './bridge.ts';
export type { CredentialLocker } from './credential-locker.ts';
export type { ShowSignIn } from './login.ts';
export { SecureStore } from './secure-store.ts';
export { sessionUid } from './session.ts';
