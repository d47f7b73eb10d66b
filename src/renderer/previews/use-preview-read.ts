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
  | { status: 'unsupported'; error?: string }
  | { status: 'ready'; preview: T };

/**
 * Reads a file through the core. `decode` must be stable; it returns undefined for content that the caller can't show.
 * The `url` of its result is revoked when the preview is replaced.
 */
export function usePreviewRead<T extends { kind: string; url?: string }>(
  { path, workspaceId = '', conversationId, reloadToken }: PreviewSource,
  decode: (content: PreviewContent, path: string) => T | undefined,
): PreviewRead<T> {
  const key = JSON.stringify([path, workspaceId, conversationId, reloadToken]);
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
    let url: string | undefined;
    zarn.files
      .readPreview(workspaceId, normalizePreviewPath(path), conversationId)
      .then((reply): PreviewRead<T> => {
        if (!reply.ok) return { status: 'unsupported', error: reply.error.trim() || undefined };
        const preview = isCurrent ? decode(reply, path) : undefined;
        url = preview?.url;
        return preview ? { status: 'ready', preview } : { status: 'unsupported' };
      })
      .then(
        (read) => isCurrent && setResult({ key, read }),
        () => isCurrent && setResult({ key, read: { status: 'unsupported' } }),
      );
    return () => {
      isCurrent = false;
      setResult(undefined);
      if (url) URL.revokeObjectURL(url);
    };
  }, [key, path, workspaceId, conversationId, decode]);

  if (!path) return { status: 'empty' };
  return result?.key === key ? result.read : { status: 'loading' };
}
