import type { CloudTransferProgress } from '#shared/drive/files';
import type { DriveLog } from '../rest/request.ts';

const TRANSFER_PROGRESS_MIN_GAP_MS = 200;

export interface ProgressOptions {
  onTransferProgress?(progress: CloudTransferProgress): void;
  logger?: DriveLog;
}

/** Returns a function that thins out a transfer's progress. The first and the finishing event are never delayed. */
export function createProgressEmitter(
  { onTransferProgress, logger }: ProgressOptions,
  kind: CloudTransferProgress['kind'],
  transferId: string | undefined,
  name: string,
): (count: number, total: number | null) => void {
  if (!onTransferProgress || !transferId) return () => {};
  let last: { at: number; loaded: number; total: number | null } | undefined;
  let loggedPercent = -1;
  return (count, total) => {
    const loaded = Math.max(0, Math.round(count));
    const isFinishing = !!total && loaded >= total;
    const at = Date.now();
    if (last && !isFinishing && at - last.at < TRANSFER_PROGRESS_MIN_GAP_MS) return;
    if (last?.loaded === loaded && last.total === total) return;
    last = { at, loaded, total };
    const percent = total ? Math.floor((loaded / total) * 100) : -1;
    if (loaded === 0 || isFinishing || percent - loggedPercent >= 10) {
      logger?.info(
        `[cloud-files] 传输进度 ${kind} id=${transferId} ${loaded}/${total ?? '?'}（${total ? `${percent}%` : '总大小未知'}）`,
      );
      loggedPercent = percent;
    }
    onTransferProgress({ transferId, kind, loaded, total, name });
  };
}
