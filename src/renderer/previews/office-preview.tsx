import { PreviewMessage } from './preview-message.tsx';
import { DocxPreview } from './viewers.tsx';

export interface OfficeCallbacks {
  onWorkbookApi?(api: never): void;
  onPptxShapeApi?(api: never): void;
}

interface OfficePreviewProps extends OfficeCallbacks {
  buffer: ArrayBuffer;
  /** Without the dot. */
  extension: string;
}

/** Picks the viewer for an office document that the core returned unconverted. */
export function OfficePreview({ buffer, extension }: OfficePreviewProps) {
  switch (extension.toLowerCase()) {
    case 'docx':
    case 'docm':
      return <DocxPreview buffer={buffer} />;
    default:
      return <PreviewMessage danger>暂不支持此 Office 格式</PreviewMessage>;
  }
}
