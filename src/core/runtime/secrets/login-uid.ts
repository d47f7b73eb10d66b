/*
 * Holds the uid in memory and a copy of it in the secret store. `load` has to run before the other
 * methods, since `get` and `clear` consult only the memory. Changes go to the store first and to
 * the memory afterwards.
 */
import type { Log } from '#core/app';
import type { SecretStore } from '../contract.ts';
import { setVerifiedSecret } from './verified-secret.ts';

const SERVICE = 'phone-channel';
const ACCOUNT = 'default';
const MAX_LENGTH = 200;

export interface LoginUidDeps {
  store: SecretStore;
  log: Log;
}

/** The uid under which the agent works and the phone finds this computer; kept from login to logout. */
export class LoginUid {
  readonly #deps: LoginUidDeps;
  #uid: string | undefined;

  constructor(deps: LoginUidDeps) {
    this.#deps = deps;
  }

  async load(): Promise<void> {
    this.#uid = parseUid(await this.#deps.store.get(SERVICE, ACCOUNT));
  }

  get(): string | undefined {
    return this.#uid;
  }

  async set(uid: string): Promise<void> {
    const trimmed = uid.trim();
    if (!trimmed) throw new Error('uid 不能为空');
    if (trimmed.length > MAX_LENGTH) throw new Error(`uid 过长（最多 ${MAX_LENGTH} 字符）`);
    if (trimmed === this.#uid) return;
    // If this throws, the memory keeps the former uid, so a second attempt with the same uid isn't
    // cut short by the comparison above.
    await setVerifiedSecret(this.#deps.store, SERVICE, ACCOUNT, JSON.stringify({ uid: trimmed }));
    this.#uid = trimmed;
    this.#deps.log.info('登录 uid 已保存');
  }

  async clear(): Promise<void> {
    if (!this.#uid) return;
    await this.#deps.store.remove(SERVICE, ACCOUNT);
    this.#uid = undefined;
    this.#deps.log.info('登录 uid 已清除（注销）');
  }
}

function parseUid(stored: string | null): string | undefined {
  try {
    // A missing entry gives no uid. Damaged JSON throws, and so does a stored `null` when it is
    // destructured; both end in the catch.
    const { uid } = JSON.parse(stored ?? '{}') as { uid?: unknown };
    return typeof uid === 'string' && uid ? uid : undefined;
  } catch {
    return undefined;
  }
}
