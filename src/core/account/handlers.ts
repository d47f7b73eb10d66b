import {
  type AuditInput,
  type Log,
  type MultiUserMigration,
  formatError,
  hashAuditIdentifier,
  setActiveDeviceUid,
} from '#core/base';
import { LOGIN_CANCELLED } from '#shared/account/account';
import type { AreaHandlers } from '#shared/bridge/contract';
import { SerialQueue, singleFlight } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';
import type { AuthService } from './auth-service.ts';
import type { CredentialLocker } from './credential-locker.ts';
import { AUTHORIZATION_CANCELLED } from './login.ts';
import { publicSession, sessionUid } from './session.ts';

export interface AuthHandlersDeps {
  auth: AuthService;
  locker: CredentialLocker;
  log: Log;
  /** Migrates data from a single-user version to the first account. */
  migration: Pick<MultiUserMigration, 'runOnce'>;
  /** Switches all core areas into and out of a user's data. */
  users: {
    enterUser(uid: string): Promise<void>;
    leaveUser(options: { deleteData: boolean }): Promise<void>;
  };
}

/** Bridge handlers for authentication. Tokens are never sent to the renderer. */
export function createAuthHandlers(deps: AuthHandlersDeps): AreaHandlers<'auth'> {
  const { auth, locker, log, users } = deps;
  // Logins and logouts run one at a time, in order.
  const changes = new SerialQueue();
  let isLoggingOut = false;
  const audit = (event: string, result: AuditInput['result'], more: Partial<AuditInput> = {}) =>
    log.writeAudit({ event, source: 'renderer', result, ...more });

  const switchUser = async (uid: string) => {
    const actor = userActor(uid);
    audit('auth.user-switch', 'started', { actor });
    try {
      if (locker.getUid() !== uid) await locker.clear();
      setActiveDeviceUid(uid);
      await deps.migration
        .runOnce(uid)
        .catch((error: unknown) => log.warn(`多用户存量迁移失败（保留原目录）: ${formatError(error)}`));
      await users.enterUser(uid);
    } catch (error) {
      // The login has failed, but the previous user's data may still be open.
      await users.leaveUser({ deleteData: false });
      audit('auth.user-switch', 'failed', { actor, errorCode: errorName(error, 'USER_SWITCH_FAILED') });
      throw error;
    }
    audit('auth.user-switch', 'success', { actor });
  };

  const logIn = async () => {
    audit('auth.login', 'started');
    try {
      const session = await auth.startLogin(switchUser);
      audit('auth.login', 'success', { actor: userActor(sessionUid(session)) });
      return publicSession(session);
    } catch (error) {
      const previous = auth.ensureAuthenticated();
      setActiveDeviceUid(previous && sessionUid(previous));
      log.error(`Quendra账号登录失败: ${formatError(error)}`);
      const isCancelled = [LOGIN_CANCELLED, AUTHORIZATION_CANCELLED].includes(errorCode(error) ?? '');
      audit('auth.login', 'failed', { errorCode: isCancelled ? 'LOGIN_CANCELLED' : 'LOGIN_FAILED' });
      throw error;
    }
  };

  const logOut = async (deleteLocalData: boolean) => {
    audit('auth.logout', 'started', { details: { deleteLocalData } });
    log.info(`注销请求（删除本机数据=${deleteLocalData}）`);
    isLoggingOut = true;
    try {
      // Leaving takes a while, and the computer may be switched off meanwhile.
      await auth.forgetStored();
      await users.leaveUser({ deleteData: deleteLocalData });
      await auth.logout();
    } catch (error) {
      audit('auth.logout', 'failed', { errorCode: errorName(error, 'LOGOUT_FAILED') });
      throw error;
    } finally {
      isLoggingOut = false;
    }
    audit('auth.logout', 'success', { details: { deleteLocalData } });
  };

  return {
    startLogin: singleFlight(() => changes.run(logIn)),
    cancelLogin() {
      auth.cancelLogin();
      audit('auth.login', 'cancelled', { errorCode: 'USER_CANCELLED' });
    },
    // A page that opens during a logout must find nobody signed in, or it keeps the data that is to be deleted.
    getStatus: () => (isLoggingOut ? { phase: 'anonymous' } : auth.getStatus()),
    getWebLoginState: () => auth.getWebLoginState(),
    consumeReauthReason: () => auth.consumeReauthReason(),
    getReloginRequired: () => locker.isReloginRequired(),
    logout(options) {
      auth.cancelLogin();
      return changes.run(() => logOut(options?.deleteLocalData === true));
    },
  };
}

function userActor(uid: string): AuditInput['actor'] {
  return { type: 'user', uidHash: hashAuditIdentifier(uid) };
}

function errorName(error: unknown, fallback: string): string {
  return error instanceof Error ? error.name : fallback;
}
