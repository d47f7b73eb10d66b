import { type DragEvent, useRef, useState } from 'react';
import type { NamedPath } from '#shared/bridge/files';
import { withTimeout } from '#shared/lib/async';
import { isFileGone } from '../../artifacts/file-actions.tsx';
import { friendlyIpcErrorMessage } from '../../bridge/errors.ts';
import { zarn } from '../../bridge/zarn.ts';
import { useAppStore } from '../../store/index.ts';
import type { EditorRef } from '../editing-surface.tsx';

const READING_TIMEOUT_MS = 3000;

interface AttachmentOptions {
  editor: EditorRef;
  draftKey: string;
  showError(text: string): void;
  clearError(): void;
  closeMenus(): void;
}

/** The ways a file gets into the composer: picked, dropped or pasted. */
export function useAttachments({ editor, draftKey, showError, clearError, closeMenus }: AttachmentOptions) {
  const [pickingFiles, setPickingFiles] = useState(false);
  // Entering a child element fires before leaving its parent.
  const [dragDepth, setDragDepth] = useState(0);
  const reading = useRef(new Set<Promise<void>>());

  function attach(files: NamedPath[]): void {
    if (files.length === 0) return;
    clearError();
    closeMenus();
    // The user may have left the page while the paths were read. The files still join its draft.
    const { current } = editor;
    useAppStore.getState().addLocalFiles(draftKey, files, current ? (chips) => current.insertChips(chips) : undefined);
    current?.view.focus();
  }

  const report = (fallback: string) => (error: unknown) => showError(friendlyIpcErrorMessage(error, fallback));

  /** Tracks what is dropped or pasted until it has joined the draft. */
  function read({ items }: DataTransfer, work: Promise<void>, fallback: string): void {
    // The items are gone once the event is over.
    const hasFolder = [...items].some((item) => item.webkitGetAsEntry()?.isDirectory);
    const done = work
      .then(() => void (hasFolder && showError('文件夹不能作为附件，请在工作空间中选择它')))
      .catch(report(fallback))
      .finally(() => reading.current.delete(done));
    reading.current.add(done);
  }

  /** Spreadsheet cells are copied both as text and as a picture, so a picture counts only without text. */
  async function pasteInOrder(files: NamedPath[], text: string): Promise<void> {
    if (files.length > 0) return attach(files);
    const image = text.trim() ? null : await zarn.files.saveClipboardImage();
    if (image) attach([image]);
    else editor.current?.insertText(text);
  }

  const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files');

  return {
    pickingFiles,
    isDragActive: dragDepth > 0,
    /** Calls `send` once everything dropped or pasted before has joined the draft. */
    async afterReading(send: () => void): Promise<void> {
      if (reading.current.size > 0) await withTimeout(Promise.all(reading.current), READING_TIMEOUT_MS, () => []);
      send();
    },
    async pickFiles(): Promise<void> {
      closeMenus();
      clearError();
      setPickingFiles(true);
      await zarn.files.select().then(attach).catch(report('文件选择失败'));
      setPickingFiles(false);
    },
    handleEditorPaste(data: DataTransfer): void {
      const text = data.getData('text/plain');
      const objects = [...data.files];
      // Plain text goes in at once, ahead of the next keystroke.
      if (objects.length === 0 && text.trim()) return editor.current?.insertText(text);
      const pasted = toLocalFiles(objects).then((files) => pasteInOrder(files, text));
      read(data, pasted, '粘贴附件失败');
    },
    dropHandlers: {
      onDragEnter: (event: DragEvent) => hasFiles(event) && setDragDepth((depth) => depth + 1),
      onDragLeave: (event: DragEvent) => hasFiles(event) && setDragDepth((depth) => Math.max(0, depth - 1)),
      onDragOver: (event: DragEvent) => hasFiles(event) && event.preventDefault(),
      onDrop(event: DragEvent): void {
        if (!hasFiles(event)) return;
        event.preventDefault();
        setDragDepth(0);
        read(event.dataTransfer, toLocalFiles([...event.dataTransfer.files]).then(attach), '添加附件失败');
      },
    },
  };
}

/** Leaves out objects that are not on disk, such as a picture copied from a web page. */
async function toLocalFiles(objects: File[]): Promise<NamedPath[]> {
  const paths = await Promise.all(objects.map((object) => zarn.files.pathForDrop(object)));
  return keepExisting(paths.map((path, index) => ({ name: objects[index]!.name || path, path })));
}

/** Keeps a file that can't be checked. Its upload tells why. */
async function keepExisting(files: NamedPath[]): Promise<NamedPath[]> {
  const areGone = await Promise.all(files.map(async ({ path }) => path === '' || (await isFileGone(path))));
  return files.filter((_, index) => !areGone[index]);
}
