import type { NamedPath } from '#shared/bridge/files';
import { explainFailure } from '#shared/drive/errors';
import type { DriveDownloadInput, DriveDownloadResult } from '#shared/drive/files';
import { DRIVE_COPY_MAY_BE_OLD } from '#shared/drive/texts';
import { withTimeout } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import { cloudAttachmentPath, cloudFileIdOf, isCloudAttachmentPath } from '../chat-model/cloud-attachment-path.ts';
import type { StoreContext } from './context.ts';

const CLOUD_ATTACHMENT_WAIT_TIMEOUT_MS = 10 * 60_000;
const NOTICE_MS = 6000;
/** Files that are already on this computer take less. */
const NOTICE_DELAY_MS = 300;

export interface CloudAttachment {
  status: 'pending' | 'ready' | 'failed';
  transferId: string;
  progress?: { loaded: number; total: number | null };
  settled?: Promise<DriveDownloadResult>;
  error?: string;
}

/** The downloads of drive files that were added to a task, by their `cloudAttachmentPath`. */
export interface CloudAttachmentsSlice {
  /** Downloads the file ahead of the send, which then only has to check for a newer version. */
  startCloudAttachmentDownload(file: { id: string; name: string; size?: number | null }): void;
  /** Calls the listener now and on every change. Returns a function that stops this. */
  watchCloudAttachment(path: string, listener: (attachment: CloudAttachment | undefined) => void): () => void;
  /**
   * Replaces the drive files with copies of their present versions, which only this message gets. Rejects with a text for
   * the user.
   */
  resolveCloudAttachmentsWhenReady(files: NamedPath[]): Promise<NamedPath[]>;
}

export function createCloudAttachmentsSlice({ zarn, get, user, showToast }: StoreContext): CloudAttachmentsSlice {
  const registry = user.own(() => new Map<string, CloudAttachment>());
  const watchers = new Set<{ path: string; notify(): void }>();
  let isSubscribed = false;

  function notify(path: string): void {
    for (const watcher of watchers) if (watcher.path === path) watcher.notify();
  }

  function followProgress(): void {
    if (isSubscribed) return;
    isSubscribed = true;
    zarn.cloudFiles.onTransferProgress(({ transferId, kind, loaded, total }) => {
      for (const [path, entry] of registry()) {
        if (kind !== 'download' || entry.transferId !== transferId || entry.status !== 'pending') continue;
        entry.progress = { loaded, total };
        notify(path);
      }
    });
  }

  function download(path: string, input: Pick<DriveDownloadInput, 'name' | 'size' | 'use'>) {
    const id = cloudFileIdOf(path);
    const transferId = `cloud-attach:${id}:${Date.now().toString(36)}`;
    const entry: CloudAttachment = { status: 'pending', transferId };
    followProgress();
    registry().set(path, entry);
    const settled = zarn.cloudFiles
      .download({ ...input, id, transferId })
      .catch((error: unknown): DriveDownloadResult => ({ ok: false, error: errorMessage(error) }))
      .then((result) => {
        Object.assign(
          entry,
          result.ok ? { status: 'ready' } : { status: 'failed', error: explainFailure(result.error) },
        );
        entry.progress = undefined;
        notify(path);
        return result;
      });
    entry.settled = settled;
    notify(path);
    return settled;
  }

  async function attach({ name, path }: NamedPath): Promise<NamedPath> {
    if (!isCloudAttachmentPath(path)) return { name, path };
    await registry().get(path)?.settled;
    const result = await download(path, { name, use: 'attach' });
    if (result.ok && result.isUnchecked) showToast(`「${name}」：${DRIVE_COPY_MAY_BE_OLD}`, NOTICE_MS);
    if (result.ok) return { name, path: result.path };
    if (result.changedInDrive) throw new Error(`「${name}」未发送：${result.error}`);
    throw new Error(`「${name}」下载失败（${explainFailure(result.error)}），请重新添加到任务后再发送`);
  }

  return {
    startCloudAttachmentDownload({ id, name, size }) {
      const path = cloudAttachmentPath(id, name);
      if (registry().get(path)?.status !== 'pending') void download(path, { name, size, use: 'open' });
    },

    watchCloudAttachment(path, listener) {
      const watcher = { path, notify: () => listener(registry().get(path)) };
      watchers.add(watcher);
      watcher.notify();
      return () => void watchers.delete(watcher);
    },

    async resolveCloudAttachmentsWhenReady(files) {
      const inCloud = files.filter(({ path }) => isCloudAttachmentPath(path));
      const names = [...new Set(inCloud.map(({ name }) => `「${name}」`))].join('、');
      const notice = `云空间文件正在下载中：${names}，需等待下载完成后才可开始执行任务`;
      const timer = setTimeout(() => get().showChatSendNotice(notice), NOTICE_DELAY_MS);
      const attaching = files.map(attach);
      const ended = Promise.allSettled(attaching);
      const hasEnded = await withTimeout(ended, CLOUD_ATTACHMENT_WAIT_TIMEOUT_MS, () => undefined);
      clearTimeout(timer);
      if (get().chatSendNotice === notice) get().clearChatSendNotice();
      if (!hasEnded) throw new Error(`云空间文件仍在下载中（${names}），请稍候再发送`);
      return Promise.all(attaching);
    },
  };
}
