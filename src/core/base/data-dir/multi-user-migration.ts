import { existsSync } from 'node:fs';
import { mkdir, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isFields } from '#shared/lib/fields';
import { retryBusy } from '../files/busy.ts';
import { StateFile } from '../files/state-file.ts';
import type { Log } from '../log/logger.ts';
import { formatError } from '../log/masks.ts';
import { uidToKey, userDataRoot } from './user-root.ts';

/** Entries that single-user versions stored at the top of the data directory. */
const LEGACY_USER_ENTRIES = [
  'workspaces.json',
  'default-workspace-root.json',
  'cloud-default-workspace-map.json',
  'mobile-chat.json',
  'rezuvevoviz',
  'ostrum',
  'connectors-v2',
  'downloads',
  'cloud-files',
];

/** Contents of "migrations.json", with one key per migration. */
interface Marker {
  multiUserV1?: { at: number; outcome: 'none' | 'assigned' };
}

const FORMAT = {
  initial: (): Marker => ({}),
  parse: (json: unknown) => (isFields(json) ? (json as Marker) : undefined),
};

/** Gives what single-user versions kept to the first user who signs in. Call it before a user's data is opened. */
export class MultiUserMigration {
  readonly #dataDir: string;
  readonly #log: Pick<Log, 'info' | 'warn'>;

  constructor(dataDir: string, log: Pick<Log, 'info' | 'warn'>) {
    this.#dataDir = dataDir;
    this.#log = log;
  }

  async runOnce(uid: string): Promise<void> {
    if (!uid.trim()) {
      this.#log.warn('[migration] runOnce 缺少 uid，跳过（未登录不做归属）');
      return;
    }
    const texts = { readFailure: '[migration] 打点读取失败', writeFailure: '[migration] 打点写入失败' };
    const file = new StateFile(join(this.#dataDir, 'migrations.json'), FORMAT, { log: this.#log, ...texts });
    // While the file can't be read, nothing is moved, because the data may be that of a later user.
    await file.change((marker) => this.#migrate(uid, marker)).catch(() => undefined);
  }

  async #migrate(uid: string, marker: Marker): Promise<Marker> {
    if (marker.multiUserV1) return marker;
    const entries = LEGACY_USER_ENTRIES.filter((entry) => existsSync(join(this.#dataDir, entry)));
    if (entries.length > 0) {
      this.#log.info(`[migration] 存量用户数据迁移开始（${entries.length} 项 -> 当前用户）`);
      const userRoot = userDataRoot(this.#dataDir, uidToKey(uid));
      for (const entry of entries) await this.#moveEntry(entry, join(userRoot, entry));
    }
    return { ...marker, multiUserV1: { at: Date.now(), outcome: entries.length > 0 ? 'assigned' : 'none' } };
  }

  async #moveEntry(entry: string, target: string): Promise<void> {
    if (existsSync(target)) {
      this.#log.warn(`[migration] 目标已存在，跳过（保留源目录）: ${entry}`);
      return;
    }
    try {
      await mkdir(dirname(target), { recursive: true });
      await retryBusy(() => rename(join(this.#dataDir, entry), target));
      this.#log.info(`[migration] 已迁移: ${entry}`);
    } catch (error) {
      this.#log.warn(`[migration] 迁移失败（保留源目录）: ${entry}: ${formatError(error)}`);
    }
  }
}
