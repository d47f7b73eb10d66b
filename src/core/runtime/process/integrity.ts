import { stat } from 'node:fs/promises';
import { type Log, readTextFile, sha256OfFile } from '#core/base';

/**
 * Throws unless the executable matches the checksum shipped with it. Without a checksum it passes, because an attacker
 * who can delete that file can also replace it.
 */
export async function verifyExeIntegrity(path: string, log: Pick<Log, 'info' | 'warn'>): Promise<void> {
  if (!(await isFile(path))) throw new Error(`子进程镜像不存在: ${path}`);
  const checksumFile = `${path}.sha256`;
  const checksum = (await readTextFile(checksumFile))?.trim().toLowerCase();
  if (checksum === undefined) {
    log.warn(`镜像完整性旁车缺失（dev 形态，跳过校验）: ${checksumFile}`);
    return;
  }
  if (!/^[0-9a-f]{64}$/.test(checksum)) throw new Error(`镜像完整性旁车格式非法: ${checksumFile}`);
  const actual = await sha256OfFile(path);
  if (actual !== checksum) {
    const digests = `expected=${checksum.slice(0, 12)}… actual=${actual.slice(0, 12)}…`;
    throw new Error(`子进程镜像完整性校验失败（SHA-256 不匹配，可能被篡改）: ${path} ${digests}`);
  }
  log.info(`镜像完整性校验通过: ${path} sha256=${actual}`);
}

export async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (stats) => stats.isFile(),
    () => false,
  );
}
