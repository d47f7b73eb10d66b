import { Component, lazy, type ReactNode, Suspense } from 'react';
import { PreviewMessage } from './preview-message.tsx';

// Each viewer and its libraries load on first use.
export const PdfPreview = lazy(async () => ({ default: (await import('./pdf/pdf-preview.tsx')).PdfPreview }));
export const DocxPreview = lazy(async () => ({ default: (await import('./docx/docx-preview.tsx')).DocxPreview }));
export const SpreadsheetPreview = lazy(async () => ({
  default: (await import('./sheet/spreadsheet-preview.tsx')).SpreadsheetPreview,
}));
export const PptxPreviewPane = lazy(async () => ({
  default: (await import('./slides/pptx-preview-pane.tsx')).PptxPreviewPane,
}));

interface ViewerBoundaryProps {
  children: ReactNode;
  /** After a failure, the viewer is tried again with new content. */
  content?: unknown;
}

/** Shows the loading text while a viewer loads, and keeps a viewer that throws from taking the window with it. */
export class ViewerBoundary extends Component<ViewerBoundaryProps, { hasFailed: boolean; content?: unknown }> {
  override state = { hasFailed: false, content: this.props.content };

  static getDerivedStateFromProps({ content }: ViewerBoundaryProps, state: { content?: unknown }) {
    return content === state.content ? null : { hasFailed: false, content };
  }

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override render() {
    if (this.state.hasFailed) return <PreviewMessage danger>无法显示该文件，请用其他应用打开</PreviewMessage>;
    return <Suspense fallback={<PreviewMessage>加载中…</PreviewMessage>}>{this.props.children}</Suspense>;
  }
}
