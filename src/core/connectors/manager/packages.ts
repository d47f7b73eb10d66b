import { relative } from 'node:path';
import { stripUrlQuery } from '#core/base';
import { getConnectorDef } from '#shared/connectors/catalog';
import type { ConnectorDirectory } from '#shared/connectors/connectors';
import { fieldsOf, textOf } from '#shared/lib/fields';
import type { LegacyConnectors } from '../collaborators.ts';
import { isReadFailure, refuse } from '../errors.ts';
import { type ConnectorPackageDescriptor, readPackageV2Descriptor, readPreparedPackageV2 } from '../package/read.ts';
import type { Verification } from '../package/release.ts';
import { atomicJson } from '../store/durable.ts';
import { preparePackageV2 } from '../store/prepare.ts';
import { collectConnectorVersions } from '../store/retention.ts';
import { readTrustedKeys, tryReadJson } from '../store/trusted-keys.ts';
import { type ConnectorSession, offerFile, packageDirectory, packagesRoot } from './layout.ts';
import { ConnectorOperationLimiter } from './limiter.ts';
import type { ConnectorManagerOptions } from './options.ts';
import { type ConnectorRegistryEntry, readRegistry } from './registry.ts';
import type { Sessions } from './sessions.ts';

/** These exist only as signed packages, whatever the built-in catalog says. */
export const CLOUD_PACKAGE_REQUIRED_CONNECTOR_IDS = ['canva', 'qingflow'];

export function isCloudPackageRequiredConnectorId(id: string): boolean {
  return CLOUD_PACKAGE_REQUIRED_CONNECTOR_IDS.includes(id);
}

function isBuiltIn(id: string): boolean {
  return !isCloudPackageRequiredConnectorId(id) && getConnectorDef(id) !== undefined;
}

type Descriptor = ConnectorPackageDescriptor;

const DAY_MS = 24 * 60 * 60 * 1000;

/** Downloads, reads and collects the versions in the user's package store. */
export class Packages {
  /** The session's connector directory, which names the packages' addresses. */
  directory: ConnectorDirectory | undefined;
  /** The version that the next install of a connector activates. */
  readonly prepared = new Map<string, Descriptor>();

  readonly #options: ConnectorManagerOptions;
  readonly #sessions: Sessions;
  readonly #legacy: LegacyConnectors;
  readonly #slots = new ConnectorOperationLimiter();
  readonly #descriptors = new Map<string, { fingerprint: string; pack: Descriptor | undefined }>();
  readonly #pins = new Set<{ folder: string }>();

  constructor(options: ConnectorManagerOptions, sessions: Sessions, legacy: LegacyConnectors) {
    this.#options = options;
    this.#sessions = sessions;
    this.#legacy = legacy;
  }

  forget(): void {
    this.prepared.clear();
    this.#descriptors.clear();
    this.directory = undefined;
  }

  verification(signal?: AbortSignal): Verification {
    const trustKeys = this.#options.trustKeys ?? readTrustedKeys(this.#options.resourcesDir);
    return Array.isArray(trustKeys) ? { trustKeys, signal } : refuse('连接器发布签名信任配置不可用');
  }

  /** The quick, cached read for listings. Returns undefined for a package that doesn't verify. */
  async descriptor(
    session: ConnectorSession,
    id: string,
    { directory }: ConnectorRegistryEntry,
  ): Promise<Descriptor | undefined> {
    const verification = this.verification();
    const fingerprint = JSON.stringify([session.epoch, directory, verification.trustKeys]);
    const cached = this.#descriptors.get(id);
    if (cached?.fingerprint === fingerprint) return cached.pack;
    let pack: Descriptor | undefined;
    try {
      pack = await readPackageV2Descriptor(packageDirectory(session, directory), id, verification);
    } catch (error) {
      if (isReadFailure(error)) return undefined;
    }
    this.#sessions.assert(session);
    this.#descriptors.set(id, { fingerprint, pack });
    return pack;
  }

  /** Returns the installed version with every file verified, or undefined if the connector has none. */
  async active(session: ConnectorSession, id: string, signal?: AbortSignal): Promise<Descriptor | undefined> {
    const entry = readRegistry(session).get(id);
    return entry && this.read(session, id, packageDirectory(session, entry.directory), signal);
  }

  /** Like `active`, but if files were changed on disk, the package's signed description is enough. */
  async described(session: ConnectorSession, id: string, signal?: AbortSignal): Promise<Descriptor | undefined> {
    try {
      return await this.active(session, id, signal);
    } catch (error) {
      this.#sessions.assert(session, signal);
      const entry = readRegistry(session).get(id);
      if (isReadFailure(error) || !entry) throw error;
      return this.descriptor(session, id, entry);
    }
  }

  async read(session: ConnectorSession, id: string, folder: string, signal?: AbortSignal): Promise<Descriptor> {
    const pack = await readPreparedPackageV2(folder, id, this.verification(signal));
    this.#sessions.assert(session, signal);
    return pack;
  }

  /** Returns the version to activate, or undefined for a built-in connector. */
  async prepareIn(session: ConnectorSession, id: string, signal: AbortSignal): Promise<Descriptor | undefined> {
    const present = await this.#present(session, id, signal);
    if (present) return this.#remember(present);
    const isLegacy = isBuiltIn(id) && !readRegistry(session).has(id) && (await this.#legacy.getState(id)).installed;
    this.#sessions.assert(session, signal);
    return isLegacy ? undefined : this.#download(session, id, signal);
  }

  /**
   * Returns the directory's version for an update check. The market only says where it is, so a package that was
   * downloaded from the same address is the newest one for a day.
   */
  async newest(session: ConnectorSession, id: string, signal: AbortSignal): Promise<Descriptor | undefined> {
    const { updateIntervalMs = DAY_MS } = this.#options;
    const { address, directory, time } = fieldsOf(tryReadJson(offerFile(session, id)));
    const packUrl = this.directory?.entries.find((entry) => entry.id === id)?.packUrl ?? '';
    const isRecent = Math.abs(Date.now() - Number(time)) < updateIntervalMs;
    if (isRecent && address === stripUrlQuery(packUrl)) {
      try {
        const folder = packageDirectory(session, textOf(directory) ?? '');
        return this.#remember(await this.read(session, id, folder, signal));
      } catch {
        // The version was removed or changed on disk.
        this.#sessions.assert(session, signal);
      }
    }
    return this.#download(session, id, signal);
  }

  /** Gets the directory's version, even if it is already there. Returns undefined for a built-in connector. */
  async #download(session: ConnectorSession, id: string, signal: AbortSignal): Promise<Descriptor | undefined> {
    const { packUrl } =
      this.directory?.entries.find((entry) => entry.id === id) ?? refuse('云端未配置此连接器安装信息');
    if (!packUrl) return isBuiltIn(id) ? undefined : refuse('云端未配置连接器安装包');

    const release = await this.#slots.acquire(signal);
    try {
      const archive = await this.#options.downloadPackage(packUrl, signal, id);
      this.#sessions.assert(session, signal);
      const pack = await preparePackageV2(archive, packagesRoot(session), id, this.verification(signal));
      this.#sessions.assert(session, signal);
      const directory = relative(packagesRoot(session), pack.directory);
      // The query holds a grant, which changes.
      atomicJson(offerFile(session, id), { address: stripUrlQuery(packUrl), directory, time: Date.now() });
      return this.#remember(pack);
    } finally {
      release();
    }
  }

  /** Returns undefined also for a version that was changed on disk, so that an install downloads it again. */
  async #present(session: ConnectorSession, id: string, signal: AbortSignal): Promise<Descriptor | undefined> {
    const prepared = this.prepared.get(id);
    try {
      return await (prepared ? this.read(session, id, prepared.directory, signal) : this.active(session, id, signal));
    } catch (error) {
      this.#sessions.assert(session, signal);
      if (isReadFailure(error)) throw error;
      this.prepared.delete(id);
      return undefined;
    }
  }

  /** Keeps a version folder from being collected until the returned function is called. */
  pin(folder: string): () => void {
    const pin = { folder };
    this.#pins.add(pin);
    return () => this.#pins.delete(pin);
  }

  async collectVersions(session: ConnectorSession, id: string): Promise<void> {
    this.#sessions.assert(session);
    const entry = readRegistry(session).get(id);
    if (!entry) return;
    const keep = [
      ...[...this.#pins].map(({ folder }) => folder),
      ...[entry, entry.previous].map((version) => version && packageDirectory(session, version.directory)),
      this.prepared.get(id)?.directory,
    ].filter((folder) => folder !== undefined);
    await collectConnectorVersions({
      packagesRoot: packagesRoot(session),
      id,
      keep,
      verification: this.verification(),
    });
  }

  #remember(pack: Descriptor): Descriptor {
    const { id } = pack.manifest;
    this.prepared.set(id, pack);
    // The folder may have been repaired since it was last read.
    this.#descriptors.delete(id);
    return pack;
  }
}
