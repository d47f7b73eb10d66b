import { createHash } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { formatError, type Log, readTextFile, writeFileAtomic } from '#core/base';
import type { PartitionData, PartitionStore, Platform } from '#shell';

/** Stores sites' cookies and storage encrypted, one file per partition. */
export function createPartitionStore(
  folder: string,
  { platform, log }: { platform: Pick<Platform, 'protect' | 'unprotect'>; log: Log },
): PartitionStore {
  const fileOf = (partition: string) =>
    join(folder, `${createHash('sha256').update(partition).digest('hex').slice(0, 32)}.sealed`);
  return {
    async read(partition) {
      try {
        const sealed = await readTextFile(fileOf(partition));
        return sealed === undefined ? undefined : (JSON.parse(await platform.unprotect(sealed)) as PartitionData);
      } catch (error) {
        // Treat it as a first visit: the sites will ask the user to sign in again.
        log.warn(`[embedded] 网站数据无法读取，按首次访问处理: ${formatError(error)}`);
        return undefined;
      }
    },
    async write(partition, data) {
      await writeFileAtomic(fileOf(partition), await platform.protect(JSON.stringify(data)), { mode: 0o600 });
    },
    clear: () => rm(folder, { recursive: true, force: true }),
  };
}
