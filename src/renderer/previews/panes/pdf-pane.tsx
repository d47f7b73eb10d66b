import type { DockPaneProps } from '../../dock/index.ts';
import { PdfPreview } from '../viewers.tsx';
import { DocumentFrame, useTabDocument } from './document-frame.tsx';

export function PdfPane(props: DockPaneProps) {
  const tab = useTabDocument(props);
  return (
    <DocumentFrame tab={tab} surface="pdf">
      {tab.file?.kind === 'pdf' && <PdfPreview data={tab.file.buffer} />}
    </DocumentFrame>
  );
}
