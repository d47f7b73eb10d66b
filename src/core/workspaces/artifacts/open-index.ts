import { existsSync } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { type Log, retryBusy } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import { ArtifactIndexDb, SCHEMA, SCHEMA_VERSION } from './index-db.ts';
import { Database } from './sqlite.ts';

const BUSY_TIMEOUT_MS = 3000;

/**
 * The index is a cache, so one that can't be opened is backed up and recreated. Resolves to undefined if that fails.
 */
export async function openArtifactIndexDb(path: string, log: Pick<Log, 'warn'>): Promise<ArtifactIndexDb | undefined> {
  try {
    // Imported lazily to keep the native library off the startup path.
    const { DatabaseSync } = await import('@photostructure/sqlite');
    const open = () => openOnce(() => new Database(new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS })), path, log);
    await mkdir(dirname(path), { recursive: true });
    const opened = await open();
    if (opened) return opened;
    await setIndexAside(path, log);
    const renewed = await open();
    if (renewed) return renewed;
  } catch (error) {
    log.warn(`[artifact-index] 打开产物索引失败（${path}）: ${errorMessage(error)}`);
  }
  log.warn(`[artifact-index] 产物索引不可用，本次回落到内存汇总: ${path}`);
  return undefined;
}

export async function setIndexAside(path: string, log: Pick<Log, 'warn'>): Promise<void> {
  if (!existsSync(path)) return;
  const aside = `${path}.corrupt-${Date.now()}`;
  try {
    await retryBusy(() => rename(path, aside));
    for (const sibling of ['-wal', '-shm']) await rm(path + sibling, { force: true });
    log.warn(`[artifact-index] 产物索引重建：旧文件已备份到 ${aside}`);
  } catch (error) {
    log.warn(`[artifact-index] 备份损坏索引失败: ${errorMessage(error)}`);
  }
}

/** Corruption may only surface in a query, after the database has opened successfully. */
export function isIndexDamaged(error: unknown): boolean {
  // The package leaves the result code out of some errors, so this matches SQLite's messages instead.
  return /database disk image is malformed|malformed database schema|file is not a database/.test(errorMessage(error));
}

async function openOnce(
  connect: () => Database,
  path: string,
  log: Pick<Log, 'warn'>,
): Promise<ArtifactIndexDb | undefined> {
  let db: Database | undefined;
  try {
    db = connect();
    db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL');
    const version = db.prepare<[], { user_version: number }>('PRAGMA user_version').get()!.user_version;
    if (version > SCHEMA_VERSION) throw new Error(`版本 ${version} 比本程序新`);
    db.exec(SCHEMA);
    if (version < SCHEMA_VERSION) db.exec(`PRAGMA user_version = ${SCHEMA_VERSION}`);
    return new ArtifactIndexDb(db);
  } catch (error) {
    await db?.close();
    log.warn(`[artifact-index] 打开产物索引失败（${path}）: ${errorMessage(error)}`);
    return undefined;
  }
}
