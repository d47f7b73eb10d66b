import { join } from 'node:path';
import { formatError, getDeviceInfo, maskIdentifier, maskSecret } from '#core/base';
import { ACCESS_TOKEN_REFUSED_STATUS } from '#shared/account/protocol';
import { ZarnError } from '#shared/lib/errors';
import type { Platform } from '#shell';
import type { AuthService, AuthServiceDeps } from './auth-service.ts';
import { BusinessCredentialError, createBusinessCredential } from './credential-client.ts';
import { consumeLegacyFile } from './legacy-file.ts';
import { SecretRecord } from './secret-record.ts';
import { originOf } from './services.ts';
import { sessionUid } from './session.ts';

const LEGACY_FILE = 'credential-locker.json';
/** A credential newer than this is not rotated after a rejected request: its replacement would fail too. */
const ROTATE_COOLDOWN_MS = 60_000;
const RENEW_THRESHOLD_MS = 24 * 3600_000;

export interface BusinessCredentialEntry {
  credential: string;
  uid: string;
  createdAt: number;
  /** Expiry in epoch seconds. Absent if unknown. */
  validTimeSec?: number;
}

export interface CredentialLockerDeps extends Pick<
  AuthServiceDeps,
  'dataDir' | 'store' | 'log' | 'routes' | 'services'
> {
  platform: Pick<Platform, 'unprotect' | 'machineId'>;
  auth: Pick<AuthService, 'ensureFreshAccessToken' | 'ensureAuthenticated' | 'isAccessTokenFinal'>;
  serviceOrigins: ReadonlySet<string>;
  /** Called when the cloud starts or stops rejecting the user's sign-in. */
  onReloginRequiredChange(isRequired: boolean): void;
}

/** Holds the signed-in user's credential for calling cloud services. */
export class CredentialLocker {
  readonly #deps: CredentialLockerDeps;
  readonly #record: SecretRecord<BusinessCredentialEntry>;
  #entry: BusinessCredentialEntry | null = null;
  #creation: Promise<string | null> | null = null;
  /** Incremented when the user changes, so that pending results for the previous user are discarded. */
  #generation = 0;
  #isReloginRequired = false;

  constructor(deps: CredentialLockerDeps) {
    this.#deps = deps;
    this.#record = new SecretRecord(deps.store, 'business-credential', parseEntry);
  }

  /** Loads the stored credential. Call after `AuthService.init`. */
  async init(): Promise<void> {
    const { auth, log } = this.#deps;
    this.#entry = (await this.#record.read().catch(() => undefined)) ?? null;
    if (this.#entry) log.info(`已从安全存储恢复 businessCredential（uid=${maskIdentifier(this.#entry.uid)}）`);
    else await this.#migrateLegacyFile();

    // The previous run may have exited in the middle of a logout.
    const session = auth.ensureAuthenticated();
    if (this.#entry && this.#entry.uid !== (session && sessionUid(session))) await this.#wipe();
  }

  /**
   * Returns a valid credential to send to `url`, creating one if needed, or null if that fails. Throws if the address
   * isn't one of the account's services: some are read from settings, and the credential would give away the account.
   */
  async ensure(url: string): Promise<string | null> {
    const origin = originOf(url);
    if (!this.#deps.serviceOrigins.has(origin)) {
      throw new ZarnError(`登录凭据只发给账号自己的服务，没有连接 ${origin}`, 'FOREIGN_SERVICE');
    }
    return this.#ensure();
  }

  async #ensure(): Promise<string | null> {
    if (this.#entry && isExpired(this.#entry)) {
      this.#deps.log.info(`businessCredential 已过期（validTime=${this.#entry.validTimeSec}），作废重建…`);
      void this.#wipe();
    }
    return this.get() ?? (await this.#create((error) => this.#reportFailure(error)));
  }

  /** Replaces a credential that expires soon. Keeps the current one if renewal fails. */
  async renewIfNeeded(thresholdMs = RENEW_THRESHOLD_MS): Promise<string | null> {
    const remaining = this.getRemainingMs();
    if (!this.#entry || (remaining !== undefined && remaining <= 0)) return this.#ensure();
    if (remaining !== undefined && remaining >= thresholdMs) return this.get();
    const renewed = await this.#create((error) =>
      this.#deps.log.warn(`businessCredential 主动续期失败（旧票保留，下次触发重试）: ${formatError(error)}`),
    );
    return renewed ?? this.get();
  }

  /** Call when a service has rejected the credential. */
  async invalidate(): Promise<void> {
    const entry = this.#entry;
    // Negative if the clock has been set back since.
    const ageMs = entry ? Date.now() - entry.createdAt : 0;
    if (entry && !isExpired(entry) && ageMs >= 0 && ageMs < ROTATE_COOLDOWN_MS) {
      const seconds = ROTATE_COOLDOWN_MS / 1000;
      this.#deps.log.warn(`businessCredential 刚创建（未满 ${seconds}s），忽略 invalidate，避免开票风暴`);
      return;
    }
    await this.#wipe();
  }

  /** Call when the user changes. */
  async clear(): Promise<void> {
    this.#generation += 1;
    this.#creation = null;
    const wiped = this.#wipe();
    this.#setReloginRequired(false);
    await wiped;
  }

  get(): string | null {
    return this.#entry?.credential ?? null;
  }

  getUid(): string | null {
    return this.#entry?.uid ?? null;
  }

  async getDeviceId(): Promise<string> {
    return (await getDeviceInfo(() => this.#deps.platform.machineId())).deviceId;
  }

  /** Returns undefined without a credential or a known expiry, and a negative value once it has expired. */
  getRemainingMs(): number | undefined {
    const end = this.#entry?.validTimeSec;
    return end ? end * 1000 - Date.now() : undefined;
  }

  isReloginRequired(): boolean {
    return this.#isReloginRequired;
  }

  /** Concurrent callers share one request. Resolves to null on failure or when no user is signed in. */
  #create(onFailure: (error: unknown) => void): Promise<string | null> {
    if (this.#creation) return this.#creation;
    const generation = this.#generation;
    const isCurrent = () => generation === this.#generation;
    const creation = this.#requestEntry()
      .then((entry) => (entry && isCurrent() ? this.#accept(entry) : null))
      .catch((error: unknown) => {
        if (isCurrent()) onFailure(error);
        return null;
      })
      .finally(() => {
        if (this.#creation === creation) this.#creation = null;
      });
    this.#creation = creation;
    return creation;
  }

  async #requestEntry(): Promise<BusinessCredentialEntry | null> {
    const { auth, log, services } = this.#deps;
    const freshToken = await auth.ensureFreshAccessToken();
    const session = auth.ensureAuthenticated();
    if (!session) {
      log.info('未登录，跳过 businessCredential 创建');
      return null;
    }
    const { businessCredential: url, clientId } = services();
    const uid = sessionUid(session);
    const deviceId = await this.getDeviceId();
    const accessToken = freshToken ?? session.accessToken;
    const issued = await createBusinessCredential(
      { url, accessToken, clientId: session.user.aud ?? clientId, uid, deviceId },
      this.#deps,
    );
    const names = `uid=${maskIdentifier(uid)} deviceId=${maskIdentifier(deviceId)}`;
    log.info(`businessCredential 已创建：credential=${maskSecret(issued.credential)} ${names}`);
    return { ...issued, uid, createdAt: Date.now() };
  }

  async #accept(entry: BusinessCredentialEntry): Promise<string> {
    const { log } = this.#deps;
    this.#entry = entry;
    this.#setReloginRequired(false);
    try {
      await this.#record.write(entry);
    } catch (error) {
      log.warn(`businessCredential 安全存储写入失败（仅内存持有）: ${formatError(error)}`);
    }
    return entry.credential;
  }

  #reportFailure(error: unknown): void {
    const { auth, log } = this.#deps;
    log.warn(`businessCredential 创建失败: ${formatError(error)}`);
    if (!(error instanceof BusinessCredentialError) || !isRefusal(error) || !auth.isAccessTokenFinal()) return;
    log.warn('登录态（AT）已被服务端拒绝，credential 无法重建——需要重新登录');
    this.#setReloginRequired(true);
  }

  #wipe(): Promise<void> {
    this.#entry = null;
    return this.#record.remove();
  }

  #setReloginRequired(isRequired: boolean): void {
    if (this.#isReloginRequired === isRequired) return;
    this.#isReloginRequired = isRequired;
    this.#deps.onReloginRequiredChange(isRequired);
  }

  async #migrateLegacyFile(): Promise<void> {
    const { dataDir, platform, log } = this.#deps;
    try {
      const entry = await consumeLegacyFile(join(dataDir, LEGACY_FILE), platform, parseEntry);
      if (!entry) return;
      this.#entry = entry;
      await this.#record.write(entry);
      log.info(`旧版 credential-locker.json 已迁移到注册表安全存储（uid=${maskIdentifier(entry.uid)}）`);
    } catch (error) {
      log.warn(`旧版 credential 文件迁移失败（按无凭据处理）: ${formatError(error)}`);
    }
  }
}

function parseEntry(value: unknown): BusinessCredentialEntry | undefined {
  const entry = value as Partial<BusinessCredentialEntry> | null;
  return entry?.credential && entry.uid ? (entry as BusinessCredentialEntry) : undefined;
}

function isExpired({ validTimeSec }: BusinessCredentialEntry): boolean {
  return !!validTimeSec && validTimeSec * 1000 <= Date.now();
}

/** A locked account is forbidden. Without the service's own error code, the answer may be that of a company's proxy. */
function isRefusal({ status, code }: BusinessCredentialError): boolean {
  return status === ACCESS_TOKEN_REFUSED_STATUS || (status === 403 && code !== '');
}
