import { type Log, formatError } from '#core/base';
import { DeviceStatusError, type ThemeDevice } from './device-status.ts';

const DEFAULT_CACHE_TTL_MS = 60_000;
const DEFAULT_REFRESH_FLOOR_MS = 5000;

interface DeviceList {
  ok: true;
  fetchedAt: number;
  devices: ThemeDevice[];
}

export type BoundDevices = DeviceList | { ok: false; code: 'NOT_LOGGED_IN' | 'CLOUD_UNAVAILABLE'; message: string };

export interface ThemeDeviceDeps {
  logger: Pick<Log, 'info' | 'warn'>;
  locker: { getUid(): string | null | undefined };
  zoneProvider(): string;
  fetchBoundDevices(): Promise<ThemeDevice[]>;
  now?(): number;
  cacheTtlMs?: number;
  /** A list that is younger is not fetched again, even on request. */
  refreshFloorMs?: number;
}

/** What is known for one access zone and account. */
interface Cache {
  key: string;
  list?: DeviceList;
  inflight?: Promise<BoundDevices>;
}

/** Lists the devices that a theme can be deployed to. */
export class ThemeDeviceService {
  readonly #deps: ThemeDeviceDeps;
  readonly #now: () => number;
  #cache: Cache | undefined;

  constructor(deps: ThemeDeviceDeps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** Never rejects. */
  async listBoundDevices(refresh = false): Promise<BoundDevices> {
    const cache = this.#currentCache();
    if (!this.#uid()) return { ok: false, code: 'NOT_LOGGED_IN', message: '桌面端未登录，无法查询已绑定设备' };
    const { cacheTtlMs = DEFAULT_CACHE_TTL_MS, refreshFloorMs = DEFAULT_REFRESH_FLOOR_MS } = this.#deps;
    const maxAge = refresh ? Math.min(refreshFloorMs, cacheTtlMs) : cacheTtlMs;
    if (cache.list && this.#now() - cache.list.fetchedAt < maxAge) return cache.list;
    return (cache.inflight ??= this.#query(cache).finally(() => (cache.inflight = undefined)));
  }

  health(): { loggedIn: boolean; deviceCount: number | null; fetchedAt: number } {
    const { list } = this.#currentCache();
    return { loggedIn: this.#uid() !== '', deviceCount: list?.devices.length ?? null, fetchedAt: list?.fetchedAt ?? 0 };
  }

  reset(): void {
    this.#cache = undefined;
  }

  #uid(): string {
    return this.#deps.locker.getUid()?.trim() ?? '';
  }

  #currentCache(): Cache {
    const key = `${this.#deps.zoneProvider()}:${this.#uid()}`;
    if (this.#cache?.key !== key) this.#cache = { key };
    return this.#cache;
  }

  async #query(cache: Cache): Promise<BoundDevices> {
    const { logger } = this.#deps;
    const unavailable = (message: string) => ({ ok: false, code: 'CLOUD_UNAVAILABLE', message }) as const;
    const [outcome] = await Promise.allSettled([this.#deps.fetchBoundDevices()]);
    if (this.#currentCache().key !== cache.key) return unavailable('登录状态或接入区域已变化，请重试');
    if (outcome.status === 'rejected') {
      const description = describeFailure(outcome.reason);
      logger.warn(`[theme-device] 已绑定设备查询失败: ${description}`);
      return unavailable(description);
    }
    logger.info(`[theme-device] 已绑定设备查询成功 count=${outcome.value.length}`);
    cache.list = { ok: true, fetchedAt: this.#now(), devices: outcome.value };
    return cache.list;
  }
}

function describeFailure(error: unknown): string {
  if (!(error instanceof DeviceStatusError)) return formatError(error);
  const { errorCode } = error.options;
  return `[${error.kind}${errorCode ? ` errorCode=${errorCode}` : ''}] ${error.message}`;
}
