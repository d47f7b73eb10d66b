import { useEffect, useState } from 'react';
import type { FilePreviewResult } from '#shared/files/files';
import { isPdfPreviewTarget } from '#shared/files/preview-kinds';
import { normalizePreviewPath } from '#shared/files/preview-paths';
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

/**
 * Reads a file through the core. While a changed file is read, its former content is shown, so that the reader keeps
 * their place. `decode` must be stable; it returns undefined for content that the caller can't show. The `url` of its
 * result is revoked when the preview is replaced.
 */
export function usePreviewRead<T extends { kind: string; url?: string }>(
  { path, workspaceId = '', conversationId, reloadToken }: PreviewSource,
  decode: (content: PreviewContent, path: string) => T | undefined,
): PreviewRead<T> {
  const key = JSON.stringify([path, workspaceId, conversationId]);
  const [result, setResult] = useState<{ key: string; read: PreviewRead<T> }>();

  useEffect(() => {
    if (!path) return;
    // The viewer reports its own failure to load.
    if (isPdfPreviewTarget(path))
      import('./pdf/open-pdf.ts').then(
        ({ preparePdfWorker }) => preparePdfWorker(),
        () => undefined,
      );
    let isCurrent = true;
    const toRead = (reply: FilePreviewResult): PreviewRead<T> => {
      if (!reply.ok) {
        return { status: 'unsupported', error: reply.error.trim() || undefined, isGone: reply.isGone };
      }
      const preview = decode(reply, path);
      return preview ? { status: 'ready', preview } : { status: 'unsupported' };
    };
    zarn.files.readPreview(workspaceId, normalizePreviewPath(path), conversationId).then(
      (reply) => isCurrent && setResult({ key, read: toRead(reply) }),
      () => isCurrent && setResult({ key, read: { status: 'unsupported' } }),
    );
    return () => {
      isCurrent = false;
    };
  }, [key, path, workspaceId, conversationId, reloadToken, decode]);

  const isShown = result?.key === key;
  const url = isShown && result.read.status === 'ready' ? result.read.preview.url : undefined;
  useEffect(() => (url ? () => URL.revokeObjectURL(url) : undefined), [url]);
  useEffect(() => () => setResult(undefined), [key]);

  if (!path) return { status: 'empty' };
  return isShown ? result.read : { status: 'loading' };
}
