import { zarn } from '../bridge/zarn.ts';
import { showToast, userSwitch, useToastStore } from '../store/index.ts';
import { createTransfers } from './create-transfers.ts';

export { failureOf } from './create-transfers.ts';

const transfers = createTransfers(zarn.cloudFiles, (line) => console.debug(line));
const { showLastingToast, clearLastingToasts } = useToastStore.getState();
userSwitch.register({
  reset() {
    transfers.reset();
    clearLastingToasts();
  },
});

export const {
  useUploadTaskStore,
  cancelTransferTask,
  cancelPreviewDownload,
  isTransferTaskCancelled,
  forgetCancelledTransferTask,
  downloadCloudFileWithProgress,
  uploadCloudFileWithProgress,
} = transfers;

/** Whether leaving would interrupt an upload or a download. */
export function isTransferring({ tasks } = useUploadTaskStore.getState()): boolean {
  return tasks.some(({ status }) => status === 'uploading');
}

export const TRANSFER_WARNING = '还有文件正在上传或下载，现在离开会中断它们。';

/** The store's actions. */
export const cards = useUploadTaskStore.getState();

/** The user may have gone on to something else, so the notice stays and names the files. */
export function reportFailedTransfer(title: string, detail: string, names: readonly string[] = []): void {
  const shown = names.slice(0, 3).map((name) => `「${name}」`);
  const more = names.length > shown.length ? ` 等 ${names.length} 个文件` : '';
  showLastingToast(`${title}\n${shown.join('')}${more}`, detail);
}

export function warnToast(title: string, detail?: string, durationMs = 3600): void {
  showToast(title, durationMs, { detail, tone: 'card' });
}
