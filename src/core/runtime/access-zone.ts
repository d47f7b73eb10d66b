import { join } from 'node:path';
import { type BuildFlavor, type Log, StateFile } from '#core/base';
import type { AccessZone } from '#shared/account/account';
import { fieldsOf } from '#shared/lib/fields';

const ZONES: readonly string[] = ['prod', 'green', 'blue'] satisfies AccessZone[];

const FORMAT = {
  initial: (): { zone: AccessZone } => ({ zone: 'prod' }),
  parse(json: unknown) {
    const zone = normalizeAccessZone(fieldsOf(json).zone);
    return zone && { zone };
  },
};

export interface AccessZoneDeps {
  dataDir: string;
  /** Production builds are locked to the prod zone. */
  flavor: BuildFlavor;
  log: Log;
}

/** Selects the cloud environment that this computer uses. */
export class AccessZoneSetting {
  readonly #deps: AccessZoneDeps;
  readonly #file: StateFile<{ zone: AccessZone }>;

  constructor(deps: AccessZoneDeps) {
    this.#deps = deps;
    this.#file = new StateFile(join(deps.dataDir, 'access-zone.json'), FORMAT, {
      log: deps.log,
      readFailure: '读取 access-zone 配置失败',
      writeFailure: '写入 access-zone 配置失败',
    });
  }

  async load(): Promise<void> {
    if (this.#deps.flavor !== 'prod') await this.#file.open();
  }

  getAccessZone(): AccessZone {
    return this.#deps.flavor === 'prod' ? 'prod' : this.#file.state.zone;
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
    const before = this.getAccessZone();
    await this.#file.change((stored) => (stored.zone === zone ? stored : { zone }));
    if (zone !== before) log.info(`接入区域已切换: ${before} -> ${zone}`);
  }
}

function normalizeAccessZone(value: unknown): AccessZone | undefined {
  const zone = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return ZONES.includes(zone) ? (zone as AccessZone) : undefined;
}
