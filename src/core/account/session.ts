import type { PublicSession, SessionUser } from '#shared/account/account';
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import type { IssuedTokens } from './account-client.ts';

/** The result of one grant. The tokens never leave the core. */
export interface AuthSession extends IssuedTokens {
  /** The scopes that the sign-in asked for. Absent in sessions of earlier versions. */
  requestedScope?: string;
  expiresAt: number;
  user: SessionUser;
  loggedInAt: number;
}

/** Returns undefined if a required field is missing. */
export function parseSession(value: unknown): AuthSession | undefined {
  const session = value as Partial<AuthSession> | null;
  const isComplete = session?.accessToken && session.idToken && session.user?.unionId && session.user.openid;
  return isComplete ? (session as AuthSession) : undefined;
}

export function publicSession({ scope, expiresAt, loggedInAt, user }: AuthSession): PublicSession {
  return { scope, expiresAt, loggedInAt, user };
}

/** The id that identifies the account throughout the application. */
export function sessionUid({ user }: Pick<AuthSession, 'user'>): string {
  return user.uid ?? user.unionId;
}

/** Reads the user from an ID token. The signature is not verified: it comes straight from the token endpoint. */
export function parseIdToken(idToken: string): SessionUser | undefined {
  const parts = idToken.split('.');
  if (parts.length !== 3 || !parts[1]) return undefined;
  return readClaims(parseJson(Buffer.from(parts[1], 'base64url').toString('utf8')));
}

function readClaims(value: unknown): SessionUser | undefined {
  const claims = fieldsOf(value);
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

/** Updates the name and picture from the ID token. Returns the same object if nothing changed. */
export function refreshSessionUser(session: AuthSession): AuthSession {
  const user = parseIdToken(session.idToken);
  const held = session.user;
  if (!user) return session;
  const isSame =
    user.nickname === held.nickname && user.displayName === held.displayName && user.picture === held.picture;
  return isSame ? session : { ...session, user: { ...user, uid: held.uid } };
}

/**
 * Whether the sign-in asked for all required scopes. The server may grant fewer or rename them, and another sign-in
 * would end the same way. Without a record of the request, an empty grant means that everything was granted.
 */
export function coversScope(
  { requestedScope, scope }: Pick<AuthSession, 'requestedScope' | 'scope'>,
  required: string,
): boolean {
  const scopes = splitScopes(requestedScope ?? scope);
  return scopes.length === 0 || splitScopes(required).every((scope) => scopes.includes(scope));
}

function splitScopes(scopes: string): string[] {
  return scopes.split(' ').filter(Boolean);
}
