import { visibleText } from '#shared/lib/visible-text';
import { useAppStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { MessageModal } from '../ui/message-modal.tsx';
import { useAction } from '../ui/use-action.ts';

interface WorkspaceFolderMissingDialogProps {
  /** The workspace name. */
  name: string;
  workspaceId: string;
  onClose(): void;
  onRemove(workspaceId: string): void;
}

/** Shown when the user sends a question to a workspace, or opens its folder, and that is gone. */
export function WorkspaceFolderMissingDialog({
  name,
  workspaceId,
  onClose,
  onRemove,
}: WorkspaceFolderMissingDialogProps) {
  const recreateWorkspaceFolder = useAppStore((state) => state.recreateWorkspaceFolder);
  const hostPath = useAppStore((state) => state.workspaces.find(({ id }) => id === workspaceId)?.hostPath);
  const { busy, run } = useAction();

  return (
    <MessageModal
      title="找不到文件夹"
      label={`工作空间 ${name}`}
      busy={busy}
      onClose={onClose}
      buttons={
        <>
          {/* The folder may have another name now, or its drive may be away. Creating it would then split the project. */}
          <Button kind="primary" autoFocus disabled={busy} onClick={onClose}>
            取消
          </Button>
          <Button style={{ color: 'var(--danger)' }} disabled={busy} onClick={() => onRemove(workspaceId)}>
            从列表移除
          </Button>
          <Button disabled={busy} onClick={() => void run(() => recreateWorkspaceFolder(workspaceId), '')}>
            {busy ? '处理中…' : '重新创建目录'}
          </Button>
        </>
      }
    >
      该对话的工作目录可能已被重命名或删除。可以重新创建目录继续使用，或从列表中移除该工作空间。
      <p>如果文件夹被改名或移走了，改回下面的名称和位置即可。如果它在 U 盘或网络驱动器上，请先连接。</p>
      {/* The name alone doesn't say which folder to bring back. */}
      <p style={{ overflowWrap: 'anywhere' }}>{visibleText(hostPath ?? '')}</p>
    </MessageModal>
  );
}
