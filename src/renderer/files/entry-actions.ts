import {
  CloudUpload,
  Copy,
  Download,
  FolderOpen,
  type LucideIcon,
  MessageSquare,
  MessageSquarePlus,
  Trash2,
} from 'lucide-react';
import { useNavigate } from 'react-router-dom';
import { reportFilePreviewAction } from '../analytics/index.ts';
import { useAppStore } from '../store/index.ts';
import type { FilesPageEntry } from './entries.ts';
import { downloadEntries } from './model/downloads.ts';
import { addEntriesToTask } from './model/operations.ts';
import { showDialog } from './model/page.ts';
import { showInFolder } from './model/previews.ts';
import { uploadToCloud } from './model/uploads.ts';

interface EntryAction {
  label: string;
  icon: LucideIcon;
  danger?: boolean;
  run(): unknown;
}

export function useAddToTask(): (entries: FilesPageEntry[]) => void {
  const navigate = useNavigate();
  return (entries) => void (addEntriesToTask(entries) && navigate('/'));
}

/** What a row's menu or the selection bar offers for these entries, which are all of one tab. */
export function useEntryActions(entries: FilesPageEntry[]): EntryAction[] {
  const addToTask = useAddToTask();
  const navigate = useNavigate();
  const only = entries.length === 1 ? entries[0] : undefined;
  const task = useAppStore(({ conversations }) => only && conversations.find(({ id }) => id === only.conversationId));
  const actions: EntryAction[] = [{ label: '添加到任务', icon: MessageSquarePlus, run: () => addToTask(entries) }];
  if (entries[0]?.localPath) {
    actions.push({ label: '上传到云空间', icon: CloudUpload, run: () => upload(entries) });
    if (task) {
      // Goes to the answer that made the file.
      const open = () => navigate(`/chat/${task.id}`, { state: { focusMessageId: only?.messageId } });
      actions.push({ label: '打开所在任务', icon: MessageSquare, run: open });
    }
    if (only) actions.push({ label: '打开所在文件夹', icon: FolderOpen, run: () => showInFolder(only) });
    return actions;
  }
  actions.push({ label: '下载', icon: Download, run: () => downloadEntries(entries) });
  if (only && !only.isFolder) {
    actions.push({ label: '复制到…', icon: Copy, run: () => showDialog({ kind: 'copy', source: only }) });
  }
  return [
    ...actions,
    { label: '删除', icon: Trash2, danger: true, run: () => showDialog({ kind: 'delete', entries }) },
  ];
}

function upload(entries: FilesPageEntry[]): Promise<void> {
  for (const { name, id, conversationId } of entries)
    reportFilePreviewAction('res_file_upload_cloud', name, id, conversationId);
  return uploadToCloud(entries);
}
