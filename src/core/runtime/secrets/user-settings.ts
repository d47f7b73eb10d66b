import { existsSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { type Log, StateFile, formatError, retryBusy } from '#core/base';
import { type Fields, isFields } from '#shared/lib/fields';
import type { SecretStore } from '../contract.ts';

/** Earlier versions kept these in the files themselves. */
const PLAIN_SECRETS = ['apiKey', 'customHeaders', 'localAuth', 'proxyKey', 'uid'];
const FORMAT = { initial: (): Fields => ({}), parse: (json: unknown) => (isFields(json) ? json : undefined) };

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
  /** What the file contains after it was damaged, if something must not be on by default then. */
  damaged?: Fields;
}

/** Where one user's settings are. */
export interface UserSettings {
  path: string;
  secrets: SecretStore;
  /** Call when the user has left. Moves settings that are still where earlier versions kept them. */
  release(): Promise<void>;
}

/**
 * Finds a user's settings. Earlier versions kept them once for the whole computer. The first user who signs in gets the
 * file, but not its secrets, which somebody else may have entered. While another program holds the file, it is used
 * where it is. Never rejects.
 */
export async function openUserSettings(
  { dataDir, secrets: shared, userSecrets, log }: UserSettingsDeps,
  userRoot: string,
  { name, service, accounts, damaged }: SettingsKind,
): Promise<UserSettings> {
  const former = join(dataDir, name);
  const own = join(userRoot, name);

  /** The file is moved last and in one step, so it has one owner even if the application is killed. */
  async function takeOver(): Promise<boolean> {
    try {
      for (const account of accounts) await shared.remove(service, account);
      if (existsSync(former)) {
        await retryBusy(() => rename(former, own));
        log.info(`[multi-user] ${name} 已归入当前用户`);
      }
      return true;
    } catch (error) {
      log.warn(`[multi-user] ${name} 未能归入当前用户（稍后重试）: ${formatError(error)}`);
      return false;
    }
  }

  const path = (await takeOver()) ? own : former;
  // If the file can't be read now, this is done at a later sign-in.
  await new StateFile(path, { ...FORMAT, damaged: damaged && (() => damaged) }, { log })
    .change(withoutSecrets)
    .catch(() => undefined);
  return {
    path,
    secrets: userSecrets(userRoot),
    async release() {
      // The other program may have closed the file by now.
      if (path !== own) await takeOver();
    },
  };
}

function withoutSecrets(stored: Fields): Fields {
  const kept = Object.entries(stored).filter(([name]) => !PLAIN_SECRETS.includes(name));
  return kept.length === Object.keys(stored).length ? stored : Object.fromEntries(kept);
}
