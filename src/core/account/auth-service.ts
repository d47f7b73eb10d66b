import { join } from 'node:path';
import { type Log, type NetworkRoutes, formatError, isConnectError, maskIdentifier } from '#core/base';
import { type AuthStatus, type WebLoginState } from '#shared/account/account';
import { errorCode, errorMessage, failureText } from '#shared/lib/errors';
import type { Platform } from '#shell';
import { AccountClient } from './account-client.ts';
import { consumeLegacyFile } from './legacy-file.ts';
import { LoginCancelledError, type SessionPair, type ShowSignIn, obtainSessions } from './login.ts';
import { SecretRecord } from './secret-record.ts';
import type { SecureStore } from './secure-store.ts';
import type { AccountServices } from './services.ts';
import { SessionSide } from './session-side.ts';
import {
  type AuthSession,
  coversScope,
  parseSession,
  publicSession,
  refreshSessionUser,
  sessionUid,
} from './session.ts';
import { type GatewayRefresher, TokenRefresher } from './token-refresh.ts';

const LEGACY_SESSION_FILE = 'auth-session.dat';
const REAUTH_REASON = '云空间功能已升级，请重新登录后使用';

export interface AuthServiceDeps {
  /** Directory in which earlier versions stored the sessions and the credential. */
  dataDir: string;
  platform: Pick<Platform, 'unprotect'>;
  store: SecureStore;
  log: Log;
  routes: NetworkRoutes;
  services(): AccountServices;
  showSignIn: ShowSignIn;
  onWebLoginStateChange(state: WebLoginState): void;
}

const SAVE_RETRY_MS = 60_000;

/** Called once the account is known, before its sessions are stored. If it throws, the login fails. */
export type OnUidResolved = (uid: string, session: AuthSession) => Promise<void>;

interface RunningLogin {
  abort: AbortController;
  session: Promise<AuthSession>;
}

/** Signs the user in with two grants (user and skill) for the same account, and manages both sessions. */
export class AuthService {
  readonly #deps: AuthServiceDeps;
  readonly #client: AccountClient;
  readonly #user: SessionSide;
  readonly #skill: SessionSide;
  readonly #userTokens: TokenRefresher;
  readonly #skillTokens: TokenRefresher;
  readonly #listeners = new Set<(status: AuthStatus) => void>();
  #gateway: GatewayRefresher | undefined;
  #login: RunningLogin | undefined;
  #webLoginState: WebLoginState = { phase: 'idle' };
  #reauthReason: string | null = null;
  #nextSave: NodeJS.Timeout | undefined;

  constructor(deps: AuthServiceDeps) {
    const { log, store } = deps;
    this.#deps = deps;
    this.#client = new AccountClient(deps);
    this.#user = new SessionSide(new SecretRecord(store, 'auth-session', parseSession));
    this.#skill = new SessionSide(new SecretRecord(store, 'skill-auth-session', parseSession));
    const common = { log, client: this.#client, gateway: () => this.#gateway };
    this.#userTokens = new TokenRefresher({ ...common, side: this.#user, label: '' });
    this.#skillTokens = new TokenRefresher({ ...common, side: this.#skill, label: '技能侧 ' });
  }

  /** Loads the stored sessions and signs out if they no longer cover the required scopes. */
  async init(): Promise<void> {
    const { log } = this.#deps;
    const isUserSideReadable = await this.#load(this.#user);
    if (isUserSideReadable && !this.#user.session) await this.#migrateLegacySession();
    const isSkillSideReadable = await this.#load(this.#skill);
    await this.#refreshDisplayData();
    const user = this.#user.session;
    const skill = this.#skill.session;
    if (user) log.info(`已加载登录态：unionId=${maskIdentifier(user.user.unionId)}`);
    if (skill) log.info(`已加载技能侧登录态：unionId=${maskIdentifier(skill.user.unionId)}`);
    if (!user || !isSkillSideReadable) return;

    const required = this.#deps.services();
    const gap = findScopeGap(user, skill, required);
    if (!gap) return;
    const requested = `用户侧申请 scope=${required.userScope}，技能侧=${required.skillScope}`;
    log.warn(`检测到授权缺口（${gap}）：自动登出以重新获取双套票（${requested}）`);
    await this.#signOutAtStart(REAUTH_REASON);
  }

  /** Call when the restored user's data can't be opened. */
  async giveUpRestored(error: unknown): Promise<void> {
    this.#deps.log.error(`恢复登录用户失败，需重新登录: ${formatError(error)}`);
    const text = failureText(error);
    // Other messages are for developers.
    const cause = /\p{Script=Han}/u.test(text) ? text : '本机数据无法读取';
    await this.#signOutAtStart(`没能恢复上次的登录（${cause}），请重新登录`);
  }

  async #signOutAtStart(reason: string): Promise<void> {
    this.#reauthReason = reason;
    await this.logout();
  }

  getStatus(): AuthStatus {
    if (this.#login) return { phase: 'logging-in' };
    const { session } = this.#user;
    return session ? { phase: 'authenticated', session: publicSession(session) } : { phase: 'anonymous' };
  }

  /** The listener is called after every login attempt, successful or not, and after every logout. */
  onStatusChange(listener: (status: AuthStatus) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  getWebLoginState(): WebLoginState {
    return this.#webLoginState;
  }

  /** Returns why the user was signed out at startup, then clears the reason. */
  consumeReauthReason(): string | null {
    const reason = this.#reauthReason;
    this.#reauthReason = null;
    return reason;
  }

  /** Concurrent calls share one login, and only the first caller's callback is used. */
  startLogin(onUidResolved: OnUidResolved): Promise<AuthSession> {
    this.#login ??= this.#beginLogin(onUidResolved);
    return this.#login.session;
  }

  /** Has no effect once the account has been resolved. */
  cancelLogin(): void {
    this.#login?.abort.abort(new LoginCancelledError());
  }

  /** The running application keeps the sessions, but its next start won't find them. */
  async forgetStored(): Promise<void> {
    clearTimeout(this.#nextSave);
    await Promise.all([this.#user.removeStored(), this.#skill.removeStored()]);
  }

  async logout(): Promise<void> {
    await this.#clearSessions();
    this.#deps.log.info('用户已注销');
    this.#notify();
  }

  /** Returns the session including its tokens, for use inside the core only. Never starts a login. */
  ensureAuthenticated(): AuthSession | null {
    return this.#user.session;
  }

  ensureFreshAccessToken(options?: { force?: boolean }): Promise<string | null> {
    return this.#userTokens.freshAccessToken(options);
  }

  /** Whether a service that refuses the access token has refused the sign-in, so that the user must sign in again. */
  isAccessTokenFinal(): boolean {
    return this.#userTokens.isAccessTokenFinal();
  }

  ensureFreshSkillAccessToken(options?: { force?: boolean }): Promise<string | null> {
    return this.#skillTokens.freshAccessToken(options);
  }

  setGatewayTokenRefresher(
    refresh: GatewayRefresher['refresh'],
    { noFallback = false, alwaysRefresh = false }: Partial<Omit<GatewayRefresher, 'refresh'>> = {},
  ): void {
    this.#gateway = { refresh, noFallback, alwaysRefresh };
  }

  collectSecretValuesForLogGuard(): string[] {
    const sessions = [this.#user.session, this.#skill.session];
    return sessions
      .flatMap((session) => [session?.accessToken, session?.refreshToken, session?.idToken])
      .filter((token) => token !== undefined);
  }

  #beginLogin(onUidResolved: OnUidResolved): RunningLogin {
    const abort = new AbortController();
    const session = this.#runLogin(onUidResolved, abort.signal).finally(() => {
      this.#login = undefined;
      this.#setWebLoginState({ phase: 'idle' });
      this.#notify();
    });
    return { abort, session };
  }

  async #runLogin(onUidResolved: OnUidResolved, signal: AbortSignal): Promise<AuthSession> {
    const { log } = this.#deps;
    const { user, skill } = await this.#obtainSessions(signal);
    this.#user.set(user);
    this.#skill.set(skill);
    try {
      await onUidResolved(sessionUid(user), user);
    } catch (error) {
      log.error(`登录 uid 处理失败: ${formatError(error)}`);
      await this.#clearSessions();
      throw error;
    }
    await this.#save();
    const [uid, unionId, openid] = [user.user.uid, user.user.unionId, user.user.openid].map(maskIdentifier);
    log.info(`Quendra账号登录成功（用户侧+技能侧两套票）：uid=${uid} unionId=${unionId} openid=${openid}`);
    log.info(`授予 scope：用户侧=${user.scope || '（空）'}；技能侧=${skill.scope || '（空）'}`);
    return user;
  }

  async #obtainSessions(signal: AbortSignal): Promise<SessionPair> {
    const onAuthorizeUrl = (url: string) => this.#setWebLoginState({ phase: 'authorizing', url });
    try {
      return await obtainSessions({ ...this.#deps, client: this.#client, onAuthorizeUrl }, signal);
    } catch (error) {
      // After a cancel, report the cancellation instead of the error from the aborted step.
      signal.throwIfAborted();
      const isUntrusted = /certificate/i.test(errorMessage(error));
      if (!isUntrusted && !isConnectError(error) && errorCode(error) !== 'TIMEOUT') throw error;
      this.#deps.log.warn(`登录请求未送达: ${formatError(error)}`);
      const reason = isUntrusted
        ? 'Quendra 账号服务的证书不受信任，请检查电脑的日期和网络'
        : '连接不上 Quendra 账号服务，请检查网络设置后重试';
      throw new Error(reason, { cause: error });
    }
  }

  /** Tries again until both are stored: the disk may be full now, and have room before the next start. */
  async #save(): Promise<void> {
    try {
      await this.#user.save();
      await this.#skill.save();
    } catch (error) {
      this.#deps.log.warn(`登录态安全存储写入失败（仅内存持有）: ${formatError(error)}`);
      // Don't let the next startup load half a session pair or the previous account.
      await this.forgetStored();
      this.#nextSave = setTimeout(() => void this.#save(), SAVE_RETRY_MS).unref();
    }
  }

  async #clearSessions(): Promise<void> {
    clearTimeout(this.#nextSave);
    await Promise.all([this.#user.clear(), this.#skill.clear()]);
  }

  /** Returns false if the store can't be read. The session may still be readable at the next startup. */
  async #load(side: SessionSide): Promise<boolean> {
    try {
      await side.load();
      return true;
    } catch (error) {
      this.#deps.log.warn(`读取登录态失败（保留已存内容）: ${formatError(error)}`);
      return false;
    }
  }

  async #migrateLegacySession(): Promise<void> {
    const { dataDir, platform } = this.#deps;
    const file = join(dataDir, LEGACY_SESSION_FILE);
    const session = await consumeLegacyFile(file, platform, parseSession).catch(() => undefined);
    if (!session) return;
    this.#user.set(session);
    await this.#user.save().catch(() => undefined);
  }

  /** Earlier versions stored names in the wrong encoding. The ID token has the correct ones. */
  async #refreshDisplayData(): Promise<void> {
    const { log } = this.#deps;
    const { session } = this.#user;
    const refreshed = session && refreshSessionUser(session);
    if (refreshed === session) return;
    this.#user.set(refreshed);
    try {
      await this.#user.save();
      log.info('已用 idToken 刷新登录展示信息（修复昵称乱码）');
    } catch (error) {
      log.warn(`刷新登录展示信息落盘失败: ${errorMessage(error)}`);
    }
  }

  #setWebLoginState(state: WebLoginState): void {
    this.#webLoginState = state;
    this.#deps.onWebLoginStateChange(state);
  }

  #notify(): void {
    const status = this.getStatus();
    for (const listener of this.#listeners) {
      try {
        listener(status);
      } catch (error) {
        this.#deps.log.warn(`登录态监听失败: ${formatError(error)}`);
      }
    }
  }
}

function findScopeGap(user: AuthSession, skill: AuthSession | null, required: AccountServices): string | undefined {
  if (!skill) return '技能侧登录态缺失';
  if (!coversScope(user, required.userScope)) return '用户侧 scope 不足';
  return coversScope(skill, required.skillScope) ? undefined : '技能侧 scope 不足';
}
