import type { NamedPath } from '#shared/bridge/files';
import { explainFailure } from '#shared/drive/errors';
import { withTimeout } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import { cloudAttachmentPath, cloudFileIdOf, isCloudAttachmentPath } from '../chat-model/cloud-attachment-path.ts';
import type { StoreContext } from './context.ts';

const CLOUD_ATTACHMENT_WAIT_TIMEOUT_MS = 10 * 60_000;

interface Version {
  size?: number | null;
  modifiedAt?: string | null;
}

export interface CloudAttachment extends Version {
  status: 'pending' | 'ready' | 'failed';
  transferId: string;
  progress?: { loaded: number; total: number | null };
  settled?: Promise<void>;
  /** The local copy. */
  path?: string;
  error?: string;
}

type Resolved = { ok: true; files: NamedPath[] } | { ok: false; message: string };

/** The downloads of drive files that were added to a task, by their `cloudAttachmentPath`. */
export interface CloudAttachmentsSlice {
  /** Does nothing while the file is being downloaded or has a current copy. */
  startCloudAttachmentDownload(file: { id: string; name: string } & Version): void;
  /** Calls the listener now and on every change. Returns a function that stops this. */
  watchCloudAttachment(path: string, listener: (attachment: CloudAttachment | undefined) => void): () => void;
  /** Waits for the drive files, with a notice, and replaces them with their local copies. */
  resolveCloudAttachmentsWhenReady(files: NamedPath[]): Promise<Resolved>;
}

export function createCloudAttachmentsSlice({ zarn, get, set, user }: StoreContext): CloudAttachmentsSlice {
  const registry = user.own(() => new Map<string, CloudAttachment>());
  const watchers = new Set<{ path: string; notify(): void }>();
  let isSubscribed = false;

  const exists = async (path: string) => (await zarn.files.stat(path).catch(() => undefined))?.ok === true;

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

  function download({ name, path }: NamedPath, { size, modifiedAt }: Version = {}): void {
    const id = cloudFileIdOf(path);
    const transferId = `cloud-attach:${id}:${Date.now().toString(36)}`;
    const entry: CloudAttachment = { status: 'pending', transferId, size, modifiedAt };
    function settle(outcome: Partial<CloudAttachment>): void {
      Object.assign(entry, outcome, { progress: undefined });
      notify(path);
    }
    followProgress();
    registry().set(path, entry);
    entry.settled = zarn.cloudFiles.download({ id, name, size, modifiedAt, transferId }).then(
      (result) =>
        settle(
          result.ok
            ? { status: 'ready', path: result.path }
            : { status: 'failed', error: explainFailure(result.error) },
        ),
      (error: unknown) => settle({ status: 'failed', error: explainFailure(errorMessage(error)) }),
    );
    notify(path);
  }

  async function start(file: NamedPath, version: Version): Promise<void> {
    const entry = registry().get(file.path);
    const isOutdated = entry?.path && version.modifiedAt && version.modifiedAt !== entry.modifiedAt;
    if (!entry || entry.status === 'failed' || isOutdated) download(file, version);
    else if (entry.path && !(await exists(entry.path)) && registry().get(file.path) === entry)
      download(file, { ...entry, ...version });
  }

  async function resolveCloudAttachments(files: NamedPath[]): Promise<Resolved> {
    const resolved: NamedPath[] = [];
    for (const file of files) {
      const refuse = (text: string) => ({ ok: false as const, message: `「${file.name}」${text}` });
      if (!isCloudAttachmentPath(file.path)) {
        resolved.push(file);
        continue;
      }
      const entry = registry().get(file.path);
      if (!entry || entry.status === 'pending') return refuse('正在下载到本地，请稍候再发送');
      if (!entry.path) return refuse(`下载失败${entry.error ? `（${entry.error}）` : ''}，请重新添加到任务后再发送`);
      if (!(await exists(entry.path))) {
        if (registry().get(file.path) === entry) download(file, entry);
        return refuse('的本地副本已失效，正在重新下载，请稍候再发送');
      }
      resolved.push({ name: file.name, path: entry.path });
    }
    return { ok: true, files: resolved };
  }

  return {
    startCloudAttachmentDownload: ({ id, name, ...version }) =>
      void start({ name, path: cloudAttachmentPath(id, name) }, version),

    watchCloudAttachment(path, listener) {
      const watcher = { path, notify: () => listener(registry().get(path)) };
      watchers.add(watcher);
      watcher.notify();
      return () => void watchers.delete(watcher);
    },

    async resolveCloudAttachmentsWhenReady(files) {
      const inCloud = files.filter(({ path }) => isCloudAttachmentPath(path));
      for (const file of inCloud) if (!registry().has(file.path)) download(file);
      const pending = inCloud.filter(({ path }) => registry().get(path)?.status === 'pending');
      if (pending.length === 0) return resolveCloudAttachments(files);

      const names = [...new Set(pending.map(({ name }) => `「${name}」`))].join('、');
      const notice = `云空间文件正在下载中：${names}，需等待下载完成后才可开始执行任务`;
      set({ chatSendNotice: notice, chatSendNoticeCode: undefined });
      const downloads = Promise.all(pending.map(async ({ path }) => registry().get(path)?.settled));
      const hasEnded = await withTimeout(downloads, CLOUD_ATTACHMENT_WAIT_TIMEOUT_MS, () => undefined);
      if (get().chatSendNotice === notice) get().clearChatSendNotice();
      return hasEnded
        ? resolveCloudAttachments(files)
        : { ok: false, message: `云空间文件仍在下载中（${names}），请稍候再发送` };
    },
  };
}
