import { Component, type ReactNode } from 'react';
import { lazyComponent } from '../ui/lazy-component.ts';
import { PreviewMessage } from './preview-message.tsx';
import { ReadingPlace, ReadingPlaceContext } from './reading-place.ts';

const loading = () => <PreviewMessage>加载中…</PreviewMessage>;

// Each viewer and its libraries load on first use.
export const PdfPreview = lazyComponent(async () => (await import('./pdf/pdf-preview.tsx')).PdfPreview, loading);
export const DocxPreview = lazyComponent(async () => (await import('./docx/docx-preview.tsx')).DocxPreview, loading);
export const SpreadsheetPreview = lazyComponent(
  async () => (await import('./sheet/spreadsheet-preview.tsx')).SpreadsheetPreview,
  loading,
);
export const PptxPreviewPane = lazyComponent(
  async () => (await import('./slides/pptx-preview-pane.tsx')).PptxPreviewPane,
  loading,
);

interface ViewerBoundaryProps {
  children: ReactNode;
  /** After a failure, the viewer is tried again with new content. */
  content?: unknown;
}

/** Shows an error in place of a viewer that throws. Remembers the reader's place for the next viewer of the file. */
export class ViewerBoundary extends Component<ViewerBoundaryProps, { hasFailed: boolean; content?: unknown }> {
  readonly #place = new ReadingPlace();
  override state = { hasFailed: false, content: this.props.content };

  static getDerivedStateFromProps({ content }: ViewerBoundaryProps, state: { content?: unknown }) {
    return content === state.content ? null : { hasFailed: false, content };
  }

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override render() {
    if (this.state.hasFailed) return <PreviewMessage danger>无法显示该文件，请用其他应用打开</PreviewMessage>;
    return <ReadingPlaceContext value={this.#place}>{this.props.children}</ReadingPlaceContext>;
  }
}
