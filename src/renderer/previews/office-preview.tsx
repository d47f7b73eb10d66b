import { fileTypeOf } from '#shared/files/preview-kinds';
import { PreviewMessage } from './preview-message.tsx';
import type { WorkbookApi } from './sheet/spreadsheet-preview.tsx';
import type { PptxShapeApi } from './slides/pptx-preview-pane.tsx';
import { DocxPreview, PptxPreviewPane, SpreadsheetPreview } from './viewers.tsx';

export interface OfficeCallbacks {
  onWorkbookApi?(api: WorkbookApi): void;
  onPptxShapeApi?(api: PptxShapeApi): void;
}

interface OfficePreviewProps extends OfficeCallbacks {
  buffer: ArrayBuffer;
  /** Without the dot. */
  extension: string;
}

/** Picks the viewer for an office document that the core returned unconverted. */
export function OfficePreview({ buffer, extension, onWorkbookApi, onPptxShapeApi }: OfficePreviewProps) {
  switch (fileTypeOf(`.${extension}`).viewer) {
    case 'docx':
      return <DocxPreview buffer={buffer} />;
    case 'xlsx':
      return <SpreadsheetPreview buffer={buffer} onWorkbookApi={onWorkbookApi} />;
    case 'pptx':
      return <PptxPreviewPane buffer={buffer} onPptxShapeApi={onPptxShapeApi} />;
    default:
      return <PreviewMessage danger>暂不支持此 Office 格式</PreviewMessage>;
  }
}
