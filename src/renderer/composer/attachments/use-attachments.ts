import { useRef, useState } from 'react';
import type { NamedPath } from '#shared/bridge/files';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { withTimeout } from '#shared/lib/async';
import { isFileGone } from '../../artifacts/file-actions.tsx';
import { friendlyIpcErrorMessage } from '../../bridge/errors.ts';
import { zarn } from '../../bridge/zarn.ts';
import { type Chip, chipKey, EMPTY_DRAFT, joinDrafts, withChipsAtEnd } from '../../chat-model/composer-draft.ts';
import { useAppStore } from '../../store/index.ts';
import type { EditorRef } from '../editing-surface.tsx';
import type { Place } from '../editor/held-places.ts';
import { useFileDrop } from './use-file-drop.ts';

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
  const reading = useRef(new Set<Promise<void>>());
  /** The ends of the messages that wait for `reading`. */
  const sentAt = useRef<Place[]>([]);

  async function attach(files: NamedPath[], place?: Place): Promise<void> {
    if (files.length === 0) return;
    await editor.current?.untilComposed();
    clearError();
    closeMenus();
    // The user may have left the page while the paths were read. The files still join its draft.
    const { current } = editor;
    const insert = current ? (chips: Chip[]) => current.insertChips(chips, place) : undefined;
    useAppStore.getState().addLocalFiles(draftKey, files, insert);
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
  async function pasteInOrder(files: NamedPath[], text: string, place?: Place): Promise<void> {
    if (files.length > 0) return attach(files, place);
    const image = text.trim() ? null : await zarn.files.saveClipboardImage();
    if (image) return attach([image], place);
    await editor.current?.untilComposed();
    editor.current?.insertText(text, place);
  }

  async function allRead(): Promise<void> {
    while (reading.current.size > 0) await Promise.all(reading.current);
  }

  /**
   * Calls `submit` for what is there now, once everything dropped or pasted before has joined it. What the user types
   * meanwhile is the next message. Does nothing if the key turns out to have chosen a mention.
   */
  async function send(submit: () => Promise<void>, isMention?: Promise<boolean>): Promise<void> {
    const { current } = editor;
    if (!current || (reading.current.size === 0 && !isMention)) return void submit();
    const end = current.holdEnd({ movesCaret: !isMention });
    if (await isMention) return;
    sentAt.current.push(end);
    if (sentAt.current.length > 1) return;
    await withTimeout(allRead(), READING_TIMEOUT_MS, () => undefined);
    await current.untilComposed();
    const parts = current.split(sentAt.current.splice(0));
    const { composerDrafts, updateComposerDraft } = useAppStore.getState();
    const { text, chips, uploadStates } = composerDrafts[draftKey] ?? EMPTY_DRAFT;
    // The user has left the page, but is back and writes on.
    if (editor.current !== current && text !== parts.map((part) => part.text).join('')) return;
    // Since the user has left, the files have joined the page's draft and not its editor.
    const shown = new Set(parts.flatMap((part) => part.chips.map(chipKey)));
    const joined = chips.filter((chip) => !shown.has(chipKey(chip)));
    const [message, ...later] = parts;
    updateComposerDraft(draftKey, (draft) => withChipsAtEnd({ ...draft, ...message }, joined));
    for (const next of later) {
      await submit();
      updateComposerDraft(draftKey, (draft) => joinDrafts(draft, { ...EMPTY_DRAFT, ...next, uploadStates }));
    }
  }

  const { ref: dropRef, isDragActive } = useFileDrop((data) => {
    const place = editor.current?.holdPlace();
    const objects = [...data.files];
    const dropped = toLocalFiles(objects).then((files) => {
      // Such as a picture from a web page.
      const isElsewhere = files.length === 0 && objects.some(({ type }) => type.startsWith('image/'));
      return isElsewhere ? showError('图片不能直接从网页或回答里拖入，请复制后粘贴') : attach(files, place);
    });
    read(data, dropped, '添加附件失败');
  });

  return {
    pickingFiles,
    dropRef,
    isDragActive,
    send,
    async pickFiles(): Promise<void> {
      closeMenus();
      clearError();
      setPickingFiles(true);
      const place = editor.current?.holdPlace();
      await zarn.files
        .select()
        .then((files) => attach(files, place))
        .catch(report('文件选择失败'));
      setPickingFiles(false);
    },
    handleEditorPaste(data: DataTransfer): void {
      const text = data.getData('text/plain');
      const objects = [...data.files];
      const place = editor.current?.holdPlace({ replacesSelection: true });
      // Plain text goes in at once, ahead of the next keystroke.
      if (objects.length === 0 && text.trim()) return editor.current?.insertText(text, place);
      const pasted = toLocalFiles(objects).then((files) => pasteInOrder(files, text, place));
      read(data, pasted, '粘贴附件失败');
    },
  };
}

/** Leaves out objects that are not on disk, such as a picture copied from a web page. */
async function toLocalFiles(objects: File[]): Promise<NamedPath[]> {
  const paths = await Promise.all(objects.map((object) => zarn.files.pathForDrop(object)));
  // Of files that share a name, the browser gives all but the first another one.
  return keepExisting(paths.map((path) => ({ name: fileNameFromPath(path), path })));
}

/** Keeps a file that can't be checked. Its upload tells why. */
async function keepExisting(files: NamedPath[]): Promise<NamedPath[]> {
  const areGone = await Promise.all(files.map(async ({ path }) => path === '' || (await isFileGone(path))));
  return files.filter((_, index) => !areGone[index]);
}
