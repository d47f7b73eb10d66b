import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { discardPath } from '#core/base';

const RISK_PENDING_FOLDER = '.risk-pending';
const STALE_AGE_MS = 60 * 60_000;

/** A video waits in this folder until it has been moderated. The downloader creates it. */
export const riskPendingDir = (destDir: string) => join(destDir, RISK_PENDING_FOLDER);

/** Deletes what an interrupted run left in the quarantine. Never throws. */
export async function sweepRiskPendingDir(destDir: string): Promise<void> {
  const folder = riskPendingDir(destDir);
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    const info = entry.isFile() ? await stat(path).catch(() => undefined) : undefined;
    if (info && Date.now() - info.mtimeMs > STALE_AGE_MS) await discardPath(path);
  }
}
