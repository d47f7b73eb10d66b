import type { PDFDocumentProxy } from 'pdfjs-dist';
import { useEffect, useRef, useState } from 'react';
import type { Size } from '../use-element-size.ts';
import { openPdf } from './open-pdf.ts';

export type PdfLoad =
  | { status: 'loading' }
  | { status: 'failed'; isEncrypted: boolean }
  /** `firstPage` is in points. */
  | { status: 'ready'; pdf: PDFDocumentProxy; firstPage: Size };

/** Changed data replaces the document only once it has loaded. */
export function usePdfDocument(data: ArrayBuffer): PdfLoad {
  const [load, setLoad] = useState<PdfLoad>({ status: 'loading' });
  const closeShown = useRef<() => void>(undefined);
  useEffect(() => {
    let isCurrent = true;
    const { opened, close } = openPdf(data);
    opened
      .then(async (pdf) => {
        const { width, height } = (await pdf.getPage(1)).getViewport({ scale: 1 });
        if (!isCurrent) return;
        closeShown.current?.();
        closeShown.current = close;
        setLoad({ status: 'ready', pdf, firstPage: { width, height } });
      })
      .catch((error: unknown) => {
        const isEncrypted = error instanceof Error && error.name === 'PasswordException';
        if (isCurrent) setLoad({ status: 'failed', isEncrypted });
      });
    return () => {
      isCurrent = false;
      if (closeShown.current !== close) close();
    };
  }, [data]);
  useEffect(() => () => closeShown.current?.(), []);
  return load;
}
