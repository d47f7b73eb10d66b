import { afterEach, expect, test, vi } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import type { DriveDownloadInput } from '#shared/drive/files';
import { createTransfers } from './create-transfers.ts';

afterEach(() => void vi.useRealTimers());

function setUp() {
  vi.useFakeTimers();
  const requests: DriveDownloadInput[] = [];
  const cancelDownload = vi.fn(async () => true);
  const cloudFiles = {
    onTransferProgress() {},
    cancelDownload,
    download: (input: DriveDownloadInput) => new Promise(() => requests.push(input)),
  };
  const transfers = createTransfers(cloudFiles as unknown as ZarnApi['cloudFiles'], () => {});
  const state = transfers.useUploadTaskStore.getState;
  function download(subdir = '', taskId = state().begin({ name: 'a', total: 1 }), more = {}): string {
    void transfers.downloadCloudFileWithProgress({ taskId, fileId: 'f', name: 'a', subdir, ...more });
    return taskId;
  }
  function progress(loaded: number): void {
    vi.advanceTimersByTime(500);
    state().applyTransferProgress({ transferId: requests[0]!.transferId!, kind: 'download', loaded, total: null });
  }
  return { ...transfers, state, requests, cancelDownload, download, progress };
}

test('only a download to the same place is joined, and cancelling the joiner leaves it running', () => {
  const { state, requests, download, progress, cancelDownload, cancelTransferTask } = setUp();
  download();
  const joiner = download();
  download('copy-tmp');
  expect(requests.map(({ subdir }) => subdir)).toEqual(['', 'copy-tmp']);
  for (const loaded of [0, 1_000_000, 1_500_000]) progress(loaded);
  expect(state().tasks.map(({ bytesPerSecond }) => bytesPerSecond)).toEqual([1_600_000, 1_600_000, 0]);
  cancelTransferTask(joiner);
  expect(cancelDownload).not.toHaveBeenCalled();
});

test("a folder's bar never goes back and never passes its total", () => {
  const { state, download, progress } = setUp();
  const taskId = state().begin({ name: 'folder', total: 2 });
  state().beginTransfer('all', { taskId, name: 'folder', kind: 'download', total: 100 });
  download('folder', taskId, { aggregateOf: 'all', aggregateBase: 40 });
  const shown = [30, 5, 90].map((loaded) => {
    progress(loaded);
    return state().tasks[0]?.bytesLoaded;
  });
  expect(shown).toEqual([70, 70, 100]);
});
