import { useId, useState } from 'react';
import { DRIVE_SPACE_FULL } from '#shared/drive/texts';
import { useUploadTaskStore } from '../../transfers/index.ts';
import { Button } from '../../ui/button.tsx';
import { ConfirmModal } from '../../ui/confirm-modal.tsx';
import { MessageModal } from '../../ui/message-modal.tsx';
import { TextField } from '../../ui/text-field.tsx';
import { useAction } from '../../ui/use-action.ts';
import type { FilesPageEntry } from '../entries.ts';
import { createCloudFolder, deleteCloudEntries } from '../model/operations.ts';
import { showDialog, usePage } from '../model/page.ts';
import { CopyDialog } from './copy-dialog.tsx';
import { CLOUD_DRIVE_UPGRADE_URL, CloudDriveQrDialog } from './qr-dialog.tsx';

const close = () => showDialog();

export function FilesDialogs() {
  const dialog = usePage((state) => state.dialog);
  switch (dialog?.kind) {
    case undefined:
      return null;
    case 'new-folder':
      return <NewFolderDialog />;
    case 'copy':
      return <CopyDialog source={dialog.source} onClose={close} />;
    case 'delete':
      return <DeleteDialog entries={dialog.entries} />;
    case 'folder-blocked':
      return (
        <MessageModal
          title={dialog.title}
          onClose={close}
          buttons={
            <Button kind="primary" onClick={close}>
              知道了
            </Button>
          }
        >
          {dialog.text}
        </MessageModal>
      );
    case 'offer':
      return (
        <CloudDriveQrDialog
          title={dialog.isFull ? '云空间已满' : '扩容云空间'}
          deeplink={`${CLOUD_DRIVE_UPGRADE_URL}?from=desktop`}
          hint="请使用Quendra设备（手机/平板）扫码扩容"
          note={dialog.isFull ? DRIVE_SPACE_FULL : undefined}
          linkOwnLine
          onClose={close}
        />
      );
  }
}

function NewFolderDialog() {
  const [name, setName] = useState('');
  const { busy, run } = useAction();
  const formId = useId();
  const buttons = (
    <>
      <Button onClick={close} disabled={busy}>
        取消
      </Button>
      <Button kind="primary" type="submit" form={formId} disabled={busy}>
        创建
      </Button>
    </>
  );
  return (
    <MessageModal title="新建文件夹" hasForm busy={busy} buttons={buttons} onClose={close}>
      <form
        id={formId}
        onSubmit={(event) => {
          event.preventDefault();
          void run(() => createCloudFolder(name), '新建文件夹失败，请重试');
        }}
      >
        <TextField
          aria-label="文件夹名"
          placeholder="文件夹名"
          maxLength={60}
          autoFocus
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
      </form>
    </MessageModal>
  );
}

function DeleteDialog({ entries }: { entries: FilesPageEntry[] }) {
  const isDownloading = useUploadTaskStore(({ tasks }) =>
    tasks.some(({ kind, status }) => kind === 'download' && status === 'uploading'),
  );
  const what = entries.length === 1 ? `「${entries[0]?.name}」` : `所选的 ${entries.length} 项`;
  const inside = entries.some(({ isFolder }) => isFolder) ? '文件夹里的内容会一并删除。' : '';
  // Users download what they want to keep, then delete it here.
  const unfinished = isDownloading ? '还有文件正在下载，没有下载完的文件删除后会丢失。' : '';
  return (
    <ConfirmModal
      title="删除文件"
      desc={`确定从云空间删除${what}吗？${inside}${unfinished}`}
      confirmText="删除"
      danger
      onConfirm={() => deleteCloudEntries(entries)}
      onClose={close}
    />
  );
}
