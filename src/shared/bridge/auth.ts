import type { AuthStatus, PublicSession, WebLoginState } from '../account/account.ts';

export interface AuthOperations {
  startLogin(): Promise<PublicSession>;
  cancelLogin(): Promise<void>;
  getStatus(): Promise<AuthStatus>;
  getWebLoginState(): Promise<WebLoginState>;
  consumeReauthReason(): Promise<string | null>;
  getReloginRequired(): Promise<boolean>;
  logout(options?: { deleteLocalData?: boolean }): Promise<void>;
}

export interface AuthPushes {
  event: AuthStatus;
  webLoginState: WebLoginState;
  reloginRequired: boolean;
}
