import { decodeBase64 } from '../preview-bytes.ts';
import { type PreviewContent, type PreviewRead, type PreviewSource, usePreviewRead } from '../use-preview-read.ts';

export type PreviewFile = { kind: 'pdf' | 'office'; buffer: ArrayBuffer } | { kind: 'text'; content: string };
export type PreviewFileState = PreviewRead<PreviewFile>;

function decodeFile({ kind, content }: PreviewContent): PreviewFile | undefined {
  if (kind === 'text') return { kind, content };
  if (kind === 'pdf') return { kind, buffer: decodeBase64(content) };
  return kind === 'binary' ? { kind: 'office', buffer: decodeBase64(content) } : undefined;
}

export function usePreviewFile(source: PreviewSource): PreviewFileState {
  return usePreviewRead(source, decodeFile);
}
