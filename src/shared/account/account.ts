export interface SessionUser {
  unionId: string;
  openid: string;
  uid?: string;
  aud?: string;
  azp?: string;
  iss?: string;
  exp?: number;
  iat?: number;
  atHash?: string;
  nonce?: string;
  picture?: string;
  nickname?: string;
  displayName?: string;
}

/** The session without its tokens, safe to send to the window. */
export interface PublicSession {
  scope: string;
  expiresAt: number;
  loggedInAt: number;
  user: SessionUser;
}

export type AuthStatus =
  | { phase: 'anonymous' }
  | { phase: 'logging-in' }
  | { phase: 'authenticated'; session: PublicSession };

export type WebLoginState = { phase: 'idle' } | { phase: 'authorizing'; url: string };

/** Error code for a login that the user cancelled. */
export const LOGIN_CANCELLED = 'LOGIN_CANCELLED';

export type AccessZone = 'prod' | 'green' | 'blue';
