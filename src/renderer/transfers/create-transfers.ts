/*
 * Starts drive uploads and downloads and records each request in the transfer store, which also
 * receives the core's progress events. Requests with the same key share one promise through the
 * in-flight maps, yet each has its own record. Cancelling a task stops the transfers it started
 * and remembers its id until that is forgotten. A reset does this for the running tasks and
 * empties the maps.
 */
import type { ZarnApi } from '#shared/bridge/contract';
import type { SettledPath } from '#shared/bridge/files';
import type {
  DriveDownloadInput,
  DriveDownloadResult,
  DriveFailure,
  DriveUploadInput,
  DriveUploadResult,
} from '#shared/drive/files';
import { errorMessage } from '#shared/lib/errors';
import { createUploadTaskStore, type TransferRecord, type TransferStart } from './transfer-store.ts';

type Tracked = Pick<TransferStart, 'taskId' | 'rowId' | 'name' | 'total' | 'aggregateOf' | 'aggregateBase'>;
/**
 * `transferId` is that of the request that started the transfer. The result does not reject, as
 * failures are turned into values.
 */
type InFlight<T> = Map<string, { transferId: string; result: Promise<T> }>;

export const failureOf = (error: unknown): DriveFailure => ({ ok: false, error: errorMessage(error) });

/** Runs drive transfers with progress. A request for a file that is already on its way joins that transfer. */
export function createTransfers(cloudFiles: ZarnApi['cloudFiles'], log: (line: string) => void) {
  const useUploadTaskStore = createUploadTaskStore(log);
  const store = useUploadTaskStore.getState();
  const inFlightCloudDownloads: InFlight<DriveDownloadResult> = new Map();
  const inFlightCloudUploads: InFlight<DriveUploadResult> = new Map();
  const cancelledTasks = new Set<string>();
  let transferSeq = 0;
  cloudFiles.onTransferProgress(store.applyTransferProgress);

  async function run<T>(
    inFlight: InFlight<T | DriveFailure>,
    start: TransferStart & { inflightKey: string },
    request: (transferId: string) => Promise<T>,
  ): Promise<T | DriveFailure> {
    const key = start.inflightKey;
    // The counter keeps ids apart that are made in the same millisecond.
    const transferId = `ct-${Date.now()}-${++transferSeq}`;
    const running = inFlight.get(key);
    // A joiner gets a record of its own that points to the transfer it follows.
    store.beginTransfer(transferId, { ...start, mirrorOf: running?.transferId });
    const entry = running ?? { transferId, result: request(transferId).catch(failureOf) };
    inFlight.set(key, entry);
    const result = await entry.result;
    // After a cancellation, a newer request may hold this key, and its entry must stay.
    if (inFlight.get(key) === entry) inFlight.delete(key);
    store.endTransfer(transferId);
    return result;
  }

  function cancelTransfer({ id, kind, inflightKey = '', mirrorOf }: TransferRecord): void {
    // The transfer that a mirror follows goes on for the task that started it.
    if (mirrorOf) return;
    // Forgotten at once, so that a new request for the file starts afresh and does not join the
    // cancelled transfer.
    (kind === 'download' ? inFlightCloudDownloads : inFlightCloudUploads).delete(inflightKey);
    (kind === 'download' ? cloudFiles.cancelDownload(id) : cloudFiles.cancelUpload(id)).catch(() => undefined);
  }

  function cancelTransferTask(taskId: string): void {
    if (!taskId) return;
    for (const transfer of store.transfersOfTask(taskId)) cancelTransfer(transfer);
    cancelledTasks.add(taskId);
    store.cancel(taskId);
  }

  return {
    useUploadTaskStore,
    cancelTransferTask,
    /** Cancels the download of a file that was only to be shown. */
    cancelPreviewDownload(rowId: string): void {
      // Transfers that belong to no task are kept under the empty task id.
      for (const transfer of store.transfersOfTask('')) if (transfer.rowId === rowId) cancelTransfer(transfer);
    },
    isTransferTaskCancelled: (taskId: string) => cancelledTasks.has(taskId),
    /** Returns whether the task was cancelled. */
    forgetCancelledTransferTask: (taskId: string) => cancelledTasks.delete(taskId),

    /** The key includes the destination, because a joiner gets the path of the running download. */
    downloadCloudFileWithProgress({
      fileId: id,
      subdir = '',
      use,
      ...tracked
    }: Tracked & { fileId: string } & Pick<DriveDownloadInput, 'subdir' | 'use'>) {
      // `use` takes precedence over `subdir` in the key: file `f1` with subdir `docs` and no `use`
      // gives `f1|docs`.
      return run(
        inFlightCloudDownloads,
        { ...tracked, kind: 'download', inflightKey: `${id}|${use ?? subdir}` },
        (transferId) => cloudFiles.download({ id, name: tracked.name, size: tracked.total, subdir, use, transferId }),
      );
    },

    uploadCloudFileWithProgress({
      path,
      parentId,
      overwrite,
      refusesSameName,
      ...tracked
    }: Tracked & { path: SettledPath } & Pick<DriveUploadInput, 'parentId' | 'overwrite' | 'refusesSameName'>) {
      // A missing or blank parent counts as `default`, so both forms join the same upload.
      const inflightKey = `${path}|${parentId?.trim() || 'default'}`;
      return run(
        inFlightCloudUploads,
        { ...tracked, total: tracked.total || undefined, kind: 'upload', inflightKey },
        (transferId) =>
          cloudFiles.upload({ path, name: tracked.name, parentId, overwrite, refusesSameName, transferId }),
      );
    },

    /** Stops the running tasks, so that their remaining files don't go to the next user's drive. */
    reset(): void {
      // Fetches the state anew, because `store` is the snapshot from creation and its task list
      // would be out of date.
      for (const { id, status } of useUploadTaskStore.getState().tasks) {
        if (status === 'uploading') cancelTransferTask(id);
        store.drop(id);
      }
      // Keeps the next user's requests from joining transfers that have not ended yet.
      inFlightCloudDownloads.clear();
      inFlightCloudUploads.clear();
    },
  };
}
