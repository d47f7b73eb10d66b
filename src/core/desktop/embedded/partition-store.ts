import { createHash } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { formatError, type Log, readTextFile, setAside, writeFileAtomic } from '#core/base';
import { errorCode } from '#shared/lib/errors';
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
      const file = fileOf(partition);
      const sealed = await readTextFile(file).catch((error: unknown) => {
        if (errorCode(error) === 'EISDIR') return '';
        // The page isn't opened, because its next save would replace what another program holds.
        throw new Error('网站数据暂时无法读取，可能正被其他程序占用，请稍后重试', { cause: error });
      });
      if (sealed === undefined) return undefined;
      try {
        return JSON.parse(await platform.unprotect(sealed)) as PartitionData;
      } catch (error) {
        // Treat it as a first visit: the sites will ask the user to sign in again.
        log.warn(`[embedded] 网站数据无法读取，按首次访问处理: ${formatError(error)}`);
        await setAside(file);
        return undefined;
      }
    },
    async write(partition, data) {
      await writeFileAtomic(fileOf(partition), await platform.protect(JSON.stringify(data)), { mode: 0o600 });
    },
    clear: () => rm(folder, { recursive: true, force: true }),
  };
}
