/*
 * Declares the sign-in calls and pushes. The status, the web login state and the relogin flag can
 * each be read on demand and also arrive as a push of the same type.
 */
import type { AuthStatus, PublicSession, WebLoginState } from '../account/account.ts';
import { operation, push } from './define.ts';

export const auth = {
  startLogin: operation<() => Promise<PublicSession>>(),
  cancelLogin: operation<() => Promise<void>>(),
  getStatus: operation<() => Promise<AuthStatus>>(),
  getWebLoginState: operation<() => Promise<WebLoginState>>(),
  consumeReauthReason: operation<() => Promise<string | null>>(),
  getReloginRequired: operation<() => Promise<boolean>>(),
  logout: operation<(options?: { deleteLocalData?: boolean }) => Promise<void>>(),

  event: push<AuthStatus>(),
  webLoginState: push<WebLoginState>(),
  reloginRequired: push<boolean>(),
};
