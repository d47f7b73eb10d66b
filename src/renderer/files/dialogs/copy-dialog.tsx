import { Folder } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { CloudFileEntry, CloudFileListPage } from '#shared/drive/files';
import { visibleText } from '#shared/lib/visible-text';
import { zarn } from '../../bridge/zarn.ts';
import { Button } from '../../ui/button.tsx';
import { MessageModal } from '../../ui/message-modal.tsx';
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
    <MessageModal title={`复制「${source.name}」到`} width={480} hasForm buttons={buttons} onClose={onClose}>
      <Crumbs label="目标位置" trail={trail} onChange={setTrail} />
      <Subfolders key={id} folderId={id} onOpen={(folder) => setTrail([...trail, folder])} />
    </MessageModal>
  );
}

function Subfolders({ folderId, onOpen }: { folderId: string; onOpen(folder: Crumb): void }) {
  const [folders, setFolders] = useState<CloudFileEntry[]>([]);
  /** A new object asks again, also for the same page. */
  const [request, setRequest] = useState<{ cursor?: string }>({});
  const [answer, setAnswer] = useState<{ request: object; page: CloudFileListPage }>();
  const page = answer?.request === request ? answer.page : undefined;
  const nextCursor = page?.nextCursor;

  useEffect(() => {
    void zarn.cloudFiles
      .list(folderId, request.cursor, { mimeTypes: fileTypeGroupMimeTypes('folder') })
      .catch(() => ({ ok: false, folderId, entries: [], nextCursor: null }))
      .then((read) => {
        setAnswer({ request, page: read });
        setFolders((known) => withEntries(known, read.entries));
      });
  }, [folderId, request]);

  return (
    <div className={styles.folders}>
      {folders.map((folder) => (
        <button key={folder.id} type="button" onClick={() => onOpen(folder)}>
          <Folder />
          {visibleText(folder.name)}
        </button>
      ))}
      {!page && <p>加载中…</p>}
      {page?.ok === false && (
        <p role="alert">
          {page.error || '云空间读取失败'}
          <Button small onClick={() => setRequest({ ...request })}>
            重试
          </Button>
        </p>
      )}
      {page?.ok && folders.length === 0 && <p>没有子文件夹</p>}
      {nextCursor && (
        <p>
          <Button small onClick={() => setRequest({ cursor: nextCursor })}>
            加载更多
          </Button>
        </p>
      )}
    </div>
  );
}
