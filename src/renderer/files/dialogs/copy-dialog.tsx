import { Folder } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { CloudFileListPage } from '#shared/drive/files';
import { zarn } from '../../bridge/zarn.ts';
import { Button } from '../../ui/button.tsx';
import { MessageModal } from '../../ui/message-modal.tsx';
import { ignoreSecondClick } from '../../ui/second-click.ts';
import { Crumbs } from '../crumbs.tsx';
import { type FilesPageEntry, fileTypeGroupMimeTypes, withEntries } from '../entries.ts';
import { type Crumb, ROOT_CRUMB } from '../model/browsing.ts';
import { copyCloudEntry } from '../model/operations.ts';
import { usePage } from '../model/page.ts';
import styles from './dialogs.module.css';

export function CopyDialog({ source, onClose }: { source: FilesPageEntry; onClose(): void }) {
  const [trail, setTrail] = useState([ROOT_CRUMB]);
  const isCopying = usePage((state) => state.isCopying);
  const { id } = trail.at(-1) ?? ROOT_CRUMB;
  const buttons = (
    <>
      <Button onClick={onClose}>取消</Button>
      <Button kind="primary" disabled={isCopying} onClick={() => void copyCloudEntry(source, trail)}>
        {isCopying ? '正在复制…' : '复制到这里'}
      </Button>
    </>
  );
  return (
    <MessageModal title={`复制「${source.name}」到`} width={480} buttons={buttons} onClose={onClose}>
      <Crumbs label="目标位置" trail={trail} onChange={setTrail} />
      <Subfolders key={id} folderId={id} onOpen={(folder) => setTrail([...trail, folder])} />
    </MessageModal>
  );
}

function Subfolders({ folderId, onOpen }: { folderId: string; onOpen(folder: Crumb): void }) {
  const [cursor, setCursor] = useState<string>();
  const [held, setHeld] = useState<CloudFileListPage>();
  useEffect(() => {
    void zarn.cloudFiles
      .list(folderId, cursor, { mimeTypes: fileTypeGroupMimeTypes('folder') })
      .catch(() => ({ ok: false, folderId, entries: [], nextCursor: null }))
      .then((page) => setHeld((old) => ({ ...page, entries: withEntries(old?.entries ?? [], page.entries) })));
  }, [folderId, cursor]);

  return (
    <div className={styles.folders}>
      {held?.entries.map((folder) => (
        <button key={folder.id} type="button" onClick={ignoreSecondClick(() => onOpen(folder))}>
          <Folder />
          {folder.name}
        </button>
      ))}
      {!held && <p>加载中…</p>}
      {held?.ok === false && <p role="alert">{held.error || '云空间读取失败'}</p>}
      {held?.ok && held.entries.length === 0 && <p>没有子文件夹</p>}
      {held?.nextCursor && (
        <button type="button" onClick={() => setCursor(held.nextCursor ?? undefined)}>
          加载更多
        </button>
      )}
    </div>
  );
}
