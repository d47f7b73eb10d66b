import { existsSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { type Log, formatError, retryBusy } from '#core/base';
import type { SecretStore } from '../contract.ts';
import { setVerifiedSecret } from './verified-secret.ts';

export interface UserSettingsDeps {
  dataDir: string;
  /** The computer's secrets. */
  secrets: SecretStore;
  /** Opens the secrets in a user's folder. */
  userSecrets(userRoot: string): SecretStore;
  log: Log;
}

/** A settings file and the secrets that belong to it. */
export interface SettingsKind {
  name: string;
  service: string;
  accounts: readonly string[];
}

/** Where one user's settings are. */
export interface UserSettings {
  path: string;
  secrets: SecretStore;
  /** Call when the user has left. Moves settings that are still where earlier versions kept them. */
  release(): Promise<void>;
}

/**
 * Finds a user's settings. Earlier versions kept them once for the whole computer; the first user who signs in gets
 * those. While another program holds that file, they are used where they are. Never rejects.
 */
export async function openUserSettings(
  { dataDir, secrets: shared, userSecrets, log }: UserSettingsDeps,
  userRoot: string,
  { name, service, accounts }: SettingsKind,
): Promise<UserSettings> {
  const former = join(dataDir, name);
  const own = { path: join(userRoot, name), secrets: userSecrets(userRoot) };

  /** The file is moved last and in one step, so the settings have one owner even if the application is killed. */
  async function takeOver(): Promise<boolean> {
    try {
      if (existsSync(former)) {
        for (const account of accounts) {
          const secret = await shared.get(service, account);
          if (secret) await setVerifiedSecret(own.secrets, service, account, secret);
        }
        await retryBusy(() => rename(former, own.path));
        log.info(`[multi-user] ${name} 已归入当前用户`);
      }
      for (const account of accounts) await shared.remove(service, account);
      return true;
    } catch (error) {
      log.warn(`[multi-user] ${name} 未能归入当前用户（稍后重试）: ${formatError(error)}`);
      return false;
    }
  }

  const place = (await takeOver()) ? own : { path: former, secrets: shared };
  return {
    ...place,
    async release() {
      // The other program may have closed the file by now.
      if (place !== own) await takeOver();
    },
  };
}
