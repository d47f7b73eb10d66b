import { ArrowUp, Check, File, Folder } from 'lucide-react';
import { useState } from 'react';
import type { PickRequest } from '#shared/bridge/window';
import { formatBytes } from '#shared/lib/format-bytes';
import { Button } from '../ui/button.tsx';
import { FileName } from '../ui/file-name.tsx';
import { MessageModal } from '../ui/message-modal.tsx';
import { TextField } from '../ui/text-field.tsx';
import { DRIVES, type Entry, isFile, parentOf, useFolder } from './use-folder.ts';
import styles from './path-picker.module.css';

interface PathPickerProps extends Pick<PickRequest, 'kind' | 'startPath'> {
  /** Called with an empty list if the user cancels. */
  onFinish(paths: string[]): void;
}

/** Chooses one folder, or several files of a folder. */
export function PathPicker({ kind, startPath, onFinish }: PathPickerProps) {
  const { folder, isLoading, open } = useFolder(startPath);
  const [typed, setTyped] = useState<string>();
  const [files, setFiles] = useState<string[]>([]);
  const wantsFolder = kind === 'directory';
  const path = folder?.path ?? DRIVES;
  const entries = folder?.entries.filter((entry) => !wantsFolder || entry.kind === 'directory') ?? [];
  const canConfirm = wantsFolder
    ? path !== DRIVES && !folder?.error && !isLoading && typed === undefined
    : files.length > 0;

  function goTo(next: string): void {
    setTyped(undefined);
    setFiles([]);
    open(next);
  }

  async function goToTyped(next: string): Promise<void> {
    const file = !wantsFolder && (await isFile(next));
    goTo(file ? parentOf(next) : next);
    if (file) setFiles([next]);
  }

  function choose(entry: Entry): void {
    if (entry.kind === 'directory') goTo(entry.path);
    else setFiles(files.includes(entry.path) ? files.filter((file) => file !== entry.path) : [...files, entry.path]);
  }

  return (
    <MessageModal
      title={wantsFolder ? '选择文件夹' : '选择文件'}
      width={600}
      hasForm
      onClose={() => onFinish([])}
      buttons={
        <>
          <Button onClick={() => onFinish([])}>取消</Button>
          <Button kind="primary" disabled={!canConfirm} onClick={() => onFinish(wantsFolder ? [path] : files)}>
            {wantsFolder ? '选择此文件夹' : files.length > 0 ? `选择 ${files.length} 个文件` : '选择'}
          </Button>
        </>
      }
    >
      <div className={styles.location}>
        <button
          type="button"
          className={styles.up}
          aria-label="上一级"
          title="上一级"
          disabled={path === DRIVES}
          onClick={() => goTo(parentOf(path))}
        >
          <ArrowUp size={16} />
        </button>
        <TextField
          aria-label="路径"
          placeholder="输入路径，按回车前往"
          value={typed ?? path}
          // The first folder's path would otherwise arrive in the middle of what the user types.
          readOnly={!folder}
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={(event) => {
            if (event.key === 'Enter' && !event.nativeEvent.isComposing)
              void goToTyped(event.currentTarget.value.trim());
          }}
        />
      </div>
      <div key={path} className={styles.list} aria-busy={isLoading}>
        {entries.map((entry) => {
          const isChosen = files.includes(entry.path);
          const Icon = entry.kind === 'directory' ? Folder : isChosen ? Check : File;
          return (
            <button
              key={entry.path}
              type="button"
              className={styles.entry}
              aria-pressed={entry.kind === 'file' ? isChosen : undefined}
              // The second half of a double click would land on an entry of the folder that the first half opened.
              onClick={(event) => event.detail < 2 && choose(entry)}
            >
              <Icon size={16} />
              <span className={styles.name}>
                <FileName name={entry.name} />
              </span>
              {entry.size !== undefined && <span className={styles.size}>{formatBytes(entry.size)}</span>}
            </button>
          );
        })}
        {folder && entries.length === 0 && (
          <p className={styles.note} role="status">
            {folder.error ?? (wantsFolder ? '这里没有子文件夹' : '这个文件夹是空的')}
          </p>
        )}
        {folder?.isTruncated && <p className={styles.note}>内容太多，只显示了一部分</p>}
      </div>
    </MessageModal>
  );
}
