import type { PublicSession, SessionUser } from '#shared/account/account';
import { parseJson } from './parse-json.ts';

/** What one grant of an account gives. The tokens never leave the core. */
export interface AuthSession {
  accessToken: string;
  /** Seconds for which the access token was issued. */
  expiresIn: number;
  tokenType: string;
  /** The scopes granted, separated by blanks. */
  scope: string;
  idToken: string;
  refreshToken?: string;
  expiresAt: number;
  user: SessionUser;
  loggedInAt: number;
}

/** A stored session, unless a part is missing without which it is worth nothing. */
export function parseSession(value: unknown): AuthSession | undefined {
  const session = value as Partial<AuthSession> | null;
  const isComplete = session?.accessToken && session.idToken && session.user?.unionId && session.user.openid;
  return isComplete ? (session as AuthSession) : undefined;
}

export function publicSession({ scope, expiresAt, loggedInAt, user }: AuthSession): PublicSession {
  return { scope, expiresAt, loggedInAt, user };
}

/** Names the account in everything that belongs to it. */
export function sessionUid({ user }: Pick<AuthSession, 'user'>): string {
  return user.uid ?? user.unionId;
}

/** The account that an ID token speaks of. Its signature is not checked: it comes from the token endpoint itself. */
export function parseIdToken(idToken: string): SessionUser | undefined {
  const parts = idToken.split('.');
  if (parts.length !== 3 || !parts[1]) return undefined;
  return parseJson(Buffer.from(parts[1], 'base64url').toString('utf8'), readClaims);
}

function readClaims(value: unknown): SessionUser | undefined {
  const claims = (value ?? {}) as Record<string, unknown>;
  const text = (name: string) => (typeof claims[name] === 'string' ? claims[name] : undefined);
  const number = (name: string) => (typeof claims[name] === 'number' ? claims[name] : undefined);
  const unionId = text('sub');
  const openid = text('openid');
  if (!unionId || !openid) return undefined;
  return {
    unionId,
    openid,
    aud: text('aud'),
    azp: text('azp'),
    iss: text('iss'),
    exp: number('exp'),
    iat: number('iat'),
    atHash: text('at_hash'),
    nonce: text('nonce'),
    picture: text('picture'),
    nickname: text('nickname'),
    displayName: text('display_name'),
  };
}

/** The session with the name and picture of its ID token; the same object when they are what it holds. */
export function refreshSessionUser(session: AuthSession): AuthSession {
  const user = parseIdToken(session.idToken);
  const held = session.user;
  if (!user) return session;
  const isSame =
    user.nickname === held.nickname && user.displayName === held.displayName && user.picture === held.picture;
  return isSame ? session : { ...session, user: { ...user, uid: held.uid } };
}

/** Whether every required scope was granted. A server that names none has granted what was asked for. */
export function coversScope(granted: string, required: string): boolean {
  const scopes = splitScopes(granted);
  return scopes.length === 0 || splitScopes(required).every((scope) => scopes.includes(scope));
}

function splitScopes(scopes: string): string[] {
  return scopes.split(' ').filter(Boolean);
}
