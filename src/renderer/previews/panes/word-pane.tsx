import type { DockPaneProps } from '../../dock/index.ts';
import { resolveFileSurfaceKind } from '../pick/surfaces.ts';
import { DocxPreview, PdfPreview } from '../viewers.tsx';
import { DocumentFrame, useTabDocument } from './document-frame.tsx';

/** Shows the PDF that the core converted the document to, or else the document itself. */
export function WordPane(props: DockPaneProps) {
  const tab = useTabDocument(props);
  const { file } = tab;
  return (
    <DocumentFrame tab={tab} surface={resolveFileSurfaceKind('docx', file?.kind)}>
      {file?.kind === 'pdf' ? (
        <PdfPreview data={file.buffer} />
      ) : (
        file?.kind === 'office' && <DocxPreview buffer={file.buffer} />
      )}
    </DocumentFrame>
  );
}
