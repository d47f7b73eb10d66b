import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Log } from '#core/base';
import { errorMessage } from '#shared/lib/errors';

/** Such a folder is named after a tab, whose id holds a time and a random suffix. */
const isLegacyBrowserPartitionDirName = (name: string) => /^zarn-preview-browser-\d{13}-[a-z\d]+$/.test(name);

/** Deletes the site data of earlier versions, in which every browser tab had a partition. Never rejects. */
export async function sweepLegacyBrowserTabPartitions(folder: string, log?: Pick<Log, 'info' | 'warn'>) {
  let [removed, failed] = [0, 0];
  for (const name of (await readdir(folder).catch(() => [])).filter(isLegacyBrowserPartitionDirName)) {
    try {
      await rm(join(folder, name), { recursive: true, force: true });
      removed += 1;
    } catch (error) {
      failed += 1;
      log?.warn(`[preview-housekeeping] 清扫遗留浏览器分区失败 ${name}: ${errorMessage(error)}`);
    }
  }
  if (removed || failed) log?.info(`[preview-housekeeping] 遗留浏览器分区清扫：删除 ${removed} 个，失败 ${failed} 个`);
  return { removed, failed };
}
