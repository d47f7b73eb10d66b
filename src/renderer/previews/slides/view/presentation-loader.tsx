/*
 * Parses the buffer through usePresentation and shows the caller's content, or a message while
 * loading, after a failure or for a document without slides.
 */
import type { ReactNode } from 'react';
import { PreviewMessage } from '../../preview-message.tsx';
import type { PptxDocument } from '../document/pptx-document.ts';
import { usePresentation } from '../document/use-presentation.ts';

const FAILURES = {
  'too-large': '演示文稿超过 64 MB，无法预览，请用其他应用打开',
  limit: '演示文稿内容过大，无法预览，请用其他应用打开',
  error: '无法预览该演示文稿，文件可能已损坏或已加密',
};

interface PresentationLoaderProps {
  buffer: ArrayBuffer;
  /**
   * Called only for a document with at least one page.
   */
  children(doc: PptxDocument): ReactNode;
}

export function PresentationLoader({ buffer, children }: PresentationLoaderProps) {
  const load = usePresentation(buffer);
  if (load.phase === 'showing') {
    return load.doc.pageCount > 0 ? children(load.doc) : <PreviewMessage>演示文稿中没有幻灯片</PreviewMessage>;
  }
  if (load.phase === 'loading') return <PreviewMessage>加载中…</PreviewMessage>;
  // Only the failure phases are left here. Each needs a text in FAILURES.
  return (
    <PreviewMessage danger>
      <span title={load.detail}>{FAILURES[load.phase]}</span>
    </PreviewMessage>
  );
}
