import { useState } from 'react';
import { useAuthStore } from '../store/index.ts';
import { TRANSFER_WARNING, isTransferring, useUploadTaskStore } from '../transfers/index.ts';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import styles from './logout-confirm-dialog.module.css';

/** Needs no closing on success: it unmounts with the signed-in UI. */
export function LogoutConfirmDialog({ onClose }: { onClose(): void }) {
  const logout = useAuthStore((state) => state.logout);
  const hasTransfers = useUploadTaskStore(isTransferring);
  const [deleteLocalData, setDeleteLocalData] = useState(false);
  return (
    <ConfirmModal
      title="退出登录"
      desc={(busy) => (
        <>
          <p>退登后会停止所有正在执行中的任务(包括后台会话)，确认退出吗？</p>
          {hasTransfers && <p>{TRANSFER_WARNING}</p>}
          <label className={styles.choice}>
            <input
              type="checkbox"
              checked={deleteLocalData}
              disabled={busy}
              onChange={(event) => setDeleteLocalData(event.target.checked)}
            />
            <span>
              同时删除本机数据
              <small>
                对话记录、草稿、定时任务、技能、专家、连接器、记忆和设置，未选择工作空间的任务（包括定时任务和手机上发起的任务）所产生的文件，以及云空间文件中尚未保存回云空间的修改，删除后无法恢复
              </small>
              <small>工作空间里的文件，以及从云空间下载的文件会保留</small>
            </span>
          </label>
        </>
      )}
      confirmText="确认退出"
      busyText="退出中…"
      danger={deleteLocalData}
      failure="退出登录失败"
      onConfirm={() => logout({ deleteLocalData })}
      onClose={onClose}
    />
  );
}
