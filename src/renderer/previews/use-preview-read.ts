import { useEffect, useRef, useState } from 'react';
import type { FilePreviewResult } from '#shared/files/files';
import { isPdfPreviewTarget } from '#shared/files/preview-kinds';
import { normalizePreviewPath } from '#shared/files/preview-paths';
import type { SerialQueue } from '#shared/lib/async';
import { zarn } from '../bridge/zarn.ts';

export interface PreviewSource {
  path?: string;
  workspaceId?: string;
  conversationId?: string;
  /** A new value reads the file again. */
  reloadToken?: number;
}

export type PreviewContent = Extract<FilePreviewResult, { ok: true }>;

export type PreviewRead<T> =
  | { status: 'empty' | 'loading' }
  | { status: 'unsupported'; error?: string; isGone?: boolean }
  | { status: 'ready'; preview: T };

/** How long a read may keep the others of its queue waiting. A drive that doesn't answer takes ten seconds to say so. */
const MAX_TURN_MS = 1000;
/** An agent often changes a file several times in a row, and converting a document takes a while. */
const PDF_DELAY_MS = 3000;

/**
 * Reads a file through the core. While a changed file is read, its former content is shown, so that the reader keeps
 * their place. `decode` must be stable; it returns undefined for content that the caller can't show. The `url` of its
 * result is revoked when the preview is replaced. With a `queue`, the read waits for its turn, and is skipped if the file
 * isn't shown any more by then.
 */
export function usePreviewRead<T extends { kind: string; url?: string }>(
  { path, workspaceId = '', conversationId, reloadToken }: PreviewSource,
  decode: (content: PreviewContent, path: string) => T | undefined,
  queue?: SerialQueue,
): PreviewRead<T> {
  const key = JSON.stringify([path, workspaceId, conversationId]);
  const [result, setResult] = useState<{ key: string; read: PreviewRead<T> }>();
  /** The numbers of the file's latest read and of the one that is shown. */
  const reads = useRef<{ latest: number; shown: number }>(undefined);

  useEffect(() => {
    if (!path) return;
    // The viewer reports its own failure to load.
    if (isPdfPreviewTarget(path))
      import('./pdf/open-pdf.ts').then(
        ({ preparePdfWorker }) => preparePdfWorker(),
        () => undefined,
      );
    const own = (reads.current ??= { latest: 0, shown: 0 });
    let isLatest = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const toRead = (reply: FilePreviewResult): PreviewRead<T> => {
      if (!reply.ok) {
        return { status: 'unsupported', error: reply.error.trim() || undefined, isGone: reply.isGone };
      }
      const preview = decode(reply, path);
      return preview ? { status: 'ready', preview } : { status: 'unsupported' };
    };
    async function read(isForPdf: boolean): Promise<void> {
      const isUpdate = own.latest > 0 && !isForPdf;
      const number = (own.latest += 1);
      const readFile = async () =>
        own === reads.current
          ? zarn.files.readPreview(workspaceId, normalizePreviewPath(path!), conversationId, isUpdate)
          : undefined;
      const reply = await (queue ? queue.run(readFile, MAX_TURN_MS) : readFile()).catch(() => undefined);
      const isPending = reply?.ok && reply.isPdfPending;
      if (isPending && isLatest) timer = setTimeout(() => void read(true), PDF_DELAY_MS);
      if (isForPdf) {
        if (!(reply?.ok && reply.kind === 'pdf')) return;
        await untilNothingIsSelected();
      }
      // Only a newer version takes precedence: if each change discarded the read before, a busy file would stay old.
      if (own !== reads.current || number < own.shown) return;
      own.shown = number;
      setResult({ key, read: reply ? toRead(reply) : { status: 'unsupported' } });
    }
    void read(false);
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [key, path, workspaceId, conversationId, reloadToken, decode, queue]);

  const isShown = result?.key === key;
  const url = isShown && result.read.status === 'ready' ? result.read.preview.url : undefined;
  useEffect(() => (url ? () => URL.revokeObjectURL(url) : undefined), [url]);
  useEffect(
    () => () => {
      reads.current = undefined;
      setResult(undefined);
    },
    [key],
  );

  if (!path) return { status: 'empty' };
  return isShown ? result.read : { status: 'loading' };
}

/** Replacing a document would lose what the reader is about to copy. A selection in its shadow tree has no own range. */
async function untilNothingIsSelected(): Promise<void> {
  while (getSelection()?.type === 'Range') {
    await new Promise((resolve) => document.addEventListener('selectionchange', resolve, { once: true }));
  }
}
