import { chmodSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { BUILD_FLAVOR } from '#shared/lib/build-flavor';
import { errorMessage } from '#shared/lib/errors';

const DATA_DIR_NAMES = { prod: 'pelvoDevu', debug: 'pelvoDevuDebug' };
export const DATA_DIR_NAME = DATA_DIR_NAMES[BUILD_FLAVOR];
/** The folder name used by earlier versions. */
export const LEGACY_DATA_DIR_NAME = 'zarn-desktop';

/**
 * Returns the data directory after migrating an earlier version's data. If both directories have an entry,
 * the current one wins. Progress goes to `report` because the log isn't open yet.
 */
export function resolveDataDir(appDataDir: string, report: (message: string) => void = () => {}): string {
  const current = join(appDataDir, DATA_DIR_NAME);
  const legacy = join(appDataDir, LEGACY_DATA_DIR_NAME);
  if (!existsSync(legacy)) return current;

  if (!existsSync(current)) {
    try {
      renameSync(legacy, current);
      report('数据目录迁移：zarn-desktop → pelvoDevu（整体移动）');
      return current;
    } catch (error) {
      report(`数据目录整体移动失败（${errorMessage(error)}），改为逐项迁移`);
      mkdirSync(current, { recursive: true });
    }
  }

  if (existsSync(join(legacy, 'users'))) {
    if (existsSync(join(current, 'users'))) {
      report(`新旧数据目录均含 users/，旧目录保留待人工核对：${legacy}`);
      return current;
    }
    // Move "users" first: if that fails, this run uses the old directory, which must still be complete.
    if (!moveEntry(legacy, current, 'users')) {
      report(`用户数据未能迁入新目录，本次继续使用旧目录 ${legacy}（下次启动重试）`);
      return legacy;
    }
  }
  mergeEntries(legacy, current, report);
  return current;
}

/** Creates the data directory, and closes it to the computer's other users, as earlier versions didn't. */
export function createPrivateDir(dataDir: string, report: (message: string) => void): void {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  try {
    chmodSync(dataDir, 0o700);
  } catch (error) {
    report(`数据目录权限未能收紧：${errorMessage(error)}`);
  }
}

function mergeEntries(legacy: string, current: string, report: (message: string) => void): void {
  const left = readdirSync(legacy).filter(
    (entry) => !existsSync(join(current, entry)) && !moveEntry(legacy, current, entry),
  );
  if (left.length === 0) {
    try {
      rmSync(legacy, { recursive: true });
    } catch {
      report(`旧数据目录残骸清理失败（可手工删除）：${legacy}`);
    }
  }
  report('数据目录迁移：zarn-desktop → pelvoDevu（逐项并入）');
}

function moveEntry(from: string, to: string, entry: string): boolean {
  try {
    renameSync(join(from, entry), join(to, entry));
    return true;
  } catch {
    return false;
  }
}
