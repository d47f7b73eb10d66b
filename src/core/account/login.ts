/*
 * Obtains the two grants that make up a login. Each grant has its own stage, whose authorization
 * page yields a code and whose verifier is needed to exchange that code for tokens. The ID tokens
 * must name the same account before one uid is looked up and written into both sessions. The abort
 * signal accompanies the pages and the cloud requests, and nothing is stored here, so a failure at
 * any step leaves no partial result.
 */
import type { Log } from '#core/base';
import { LOGIN_CANCELLED, type SessionUser } from '#shared/account/account';
import { ZarnError } from '#shared/lib/errors';
import type { AccountClient, IssuedTokens } from './account-client.ts';
import { type AuthCallback, type LoginStage, createLoginStage, parseAuthCallbackUrl } from './authorization.ts';
import type { AccountServices } from './services.ts';
import { type AuthSession, parseIdToken } from './session.ts';

/** Shows a page until it navigates to the callback. Resolves to that URL, or to null if the user closes it. */
export type ShowSignIn = (url: string, callback: string, signal: AbortSignal) => Promise<string | null>;

/**
 * Stands for a page the user closed, as opposed to a cancellation that the authorization server
 * reports.
 */
export class LoginCancelledError extends ZarnError {
  constructor() {
    super('用户取消了登录', LOGIN_CANCELLED);
  }
}

/** Error code for a cancellation reported by the authorization server. Unlike `LOGIN_CANCELLED`, it is shown. */
export const AUTHORIZATION_CANCELLED = 'AUTHORIZATION_CANCELLED';

export interface LoginDeps {
  log: Log;
  client: AccountClient;
  services(): AccountServices;
  showSignIn: ShowSignIn;
  onAuthorizeUrl(url: string): void;
}

export interface SessionPair {
  user: AuthSession;
  skill: AuthSession;
}

/** Takes the user through both authorization pages and returns a session for each grant. */
export async function obtainSessions(deps: LoginDeps, signal: AbortSignal): Promise<SessionPair> {
  const { log, client } = deps;
  const services = deps.services();
  const userStage = createLoginStage(services, services.userScope);
  const skillStage = createLoginStage(services, services.skillScope);
  log.info(`授权申请 scope（/oauth2/v3/authorize 传参）：用户侧=${services.userScope}；技能侧=${services.skillScope}`);

  // Both pages come before the first exchange, so closing the second page ends the login before
  // any tokens are requested.
  const userCode = await requestCode(deps, userStage, signal);
  const skillCode = await requestCode(deps, skillStage, signal);
  const userTokens = await client.exchangeCodeForToken(userCode, userStage.codeVerifier, signal);
  const skillTokens = await client.exchangeCodeForToken(skillCode, skillStage.codeVerifier, signal);

  const account = parseIdToken(userTokens.idToken);
  if (!account) throw new Error('ID Token 解析失败（缺少 sub 或 openid）');
  const skillAccount = parseIdToken(skillTokens.idToken);
  if (!skillAccount) throw new Error('技能侧 ID Token 解析失败（缺少 sub 或 openid）');
  // Compared before the uid lookup. Without this check the two sessions could belong to different
  // users and still carry the same uid.
  if (account.unionId !== skillAccount.unionId) {
    throw new Error('技能侧授权账号与登录账号不一致，请用同一Quendra账号完成两次授权');
  }
  const uid = await client.fetchUidFromTokenInfo(account.openid, userTokens.accessToken, signal);
  return {
    user: createSession(userTokens, services.userScope, { ...account, uid }),
    skill: createSession(skillTokens, services.skillScope, { ...skillAccount, uid }),
  };
}

/** Shows one authorization page and returns the authorization code. */
async function requestCode(deps: LoginDeps, stage: LoginStage, signal: AbortSignal): Promise<string> {
  const { redirectUri } = deps.services();
  deps.onAuthorizeUrl(stage.authorizeUrl);
  const reached = await deps.showSignIn(stage.authorizeUrl, redirectUri, signal);
  // Null means that the page was closed. A refusal on the page arrives as a callback URL instead
  // and is handled below.
  if (reached === null) throw new LoginCancelledError();
  const callback = parseAuthCallbackUrl(reached, stage.expectedState, redirectUri);
  if (callback?.kind !== 'code') throw authorizationError(describeCallbackError(callback));
  return callback.code;
}

function authorizationError(reason: string): Error {
  const message = `Quendra授权失败：${reason}`;
  // The code depends on the wording of the reason: "user cancelled" matches and gets
  // AUTHORIZATION_CANCELLED, while the text for access_denied does not match and becomes a plain
  // error.
  return /取消|cancel/i.test(reason) ? new ZarnError(message, AUTHORIZATION_CANCELLED) : new Error(message);
}

function describeCallbackError(callback: Exclude<AuthCallback, { kind: 'code' }> | null): string {
  // Covers a null callback as well as any kind other than an error, so the user is asked to sign
  // in again.
  if (callback?.kind !== 'error') return '回调校验未通过，请重新登录';
  return callback.error === 'access_denied' ? '你拒绝了授权' : callback.error;
}

function createSession(tokens: IssuedTokens, requestedScope: string, user: SessionUser): AuthSession {
  // Read once, so that expiresAt and loggedInAt differ by exactly the token's lifetime. With
  // expiresIn 3600, the session expires 3,600,000 ms after the login.
  const now = Date.now();
  return { ...tokens, requestedScope, expiresAt: now + tokens.expiresIn * 1000, user, loggedInAt: now };
}
