import type { UpdateState } from '#shared/desktop/updates';

type Progress = Pick<UpdateState, 'status' | 'downloadBytes' | 'downloadTotal' | 'error' | 'installReady'>;

/** Returns the label of the update button. */
export function downloadLabel({ status, downloadBytes = 0, downloadTotal = 0, error, installReady }: Progress): string {
  if (status === 'installing') return '正在更新…';
  if (status === 'downloading') {
    if (downloadTotal > 0) return `下载中 ${Math.min(100, Math.round((downloadBytes / downloadTotal) * 100))}%`;
    return downloadBytes > 0 ? `下载中 ${(downloadBytes / 1048576).toFixed(1)} MB` : '下载中…';
  }
  if (error) return installReady ? '重试更新' : '重新下载';
  return installReady ? '立马重启' : '下载更新';
}

const CURVE_MS = 14_000;

/** The installer reports no progress, so this simulates it with an ease-out curve that never reaches 100%. */
export function installProgress(elapsedMs: number): number {
  const left = 1 - Math.min(1, elapsedMs / CURVE_MS);
  return 8 + Math.round(82 * (1 - left ** 2));
}
