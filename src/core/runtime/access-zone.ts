import { join } from 'node:path';
import { type BuildFlavor, type Log, formatError, readJsonFile, writeFileAtomic } from '#core/base';
import type { AccessZone } from '#shared/account/account';

const ZONES: readonly string[] = ['prod', 'green', 'blue'] satisfies AccessZone[];
const DEFAULT_ZONE: AccessZone = 'prod';

export interface AccessZoneDeps {
  dataDir: string;
  /** Production builds are locked to the prod zone. */
  flavor: BuildFlavor;
  log: Log;
}

/** Selects the cloud environment that this computer uses. */
export class AccessZoneSetting {
  readonly #deps: AccessZoneDeps;
  readonly #file: string;
  #zone: AccessZone = DEFAULT_ZONE;

  constructor(deps: AccessZoneDeps) {
    this.#deps = deps;
    this.#file = join(deps.dataDir, 'access-zone.json');
  }

  async load(): Promise<void> {
    const { flavor, log } = this.#deps;
    if (flavor === 'prod') return;
    try {
      this.#zone = (await readJsonFile(this.#file, parseZone)) ?? DEFAULT_ZONE;
    } catch (error) {
      log.warn(`读取 access-zone 配置失败: ${formatError(error)}`);
    }
  }

  getAccessZone(): AccessZone {
    return this.#zone;
  }

  /** Throws an error with a user-facing message. */
  async setAccessZone(requested: string): Promise<void> {
    const { flavor, log } = this.#deps;
    const zone = normalizeAccessZone(requested);
    if (!zone) throw new Error(`非法接入区域: ${requested}`);
    if (flavor === 'prod' && zone !== 'prod') {
      log.warn(`现网包接入区域锁定 prod，拒绝切换: ${zone}`);
      throw new Error('现网包接入区域已锁定为现网，不可切换');
    }
    if (zone === this.#zone) return;
    try {
      await writeFileAtomic(this.#file, JSON.stringify({ zone }, null, 2));
    } catch (error) {
      log.warn(`写入 access-zone 配置失败: ${formatError(error)}`);
      throw error;
    }
    log.info(`接入区域已切换: ${this.#zone} -> ${zone}`);
    this.#zone = zone;
  }
}

function parseZone(value: unknown): AccessZone | undefined {
  return normalizeAccessZone((value as { zone?: unknown } | null)?.zone);
}

function normalizeAccessZone(value: unknown): AccessZone | undefined {
  const zone = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return ZONES.includes(zone) ? (zone as AccessZone) : undefined;
}
