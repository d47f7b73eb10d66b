import type { PDFDocumentProxy } from 'pdfjs-dist';
import { useEffect, useState } from 'react';
import type { Size } from '../use-element-size.ts';
import { openPdf } from './open-pdf.ts';

export type PdfLoad =
  | { status: 'loading' }
  | { status: 'failed'; isEncrypted: boolean }
  /** `firstPage` is in points. */
  | { status: 'ready'; pdf: PDFDocumentProxy; firstPage: Size };

export function usePdfDocument(data: ArrayBuffer): PdfLoad {
  const [load, setLoad] = useState<PdfLoad>({ status: 'loading' });
  useEffect(() => {
    let isCurrent = true;
    const { opened, close } = openPdf(data);
    opened
      .then(async (pdf) => {
        const { width, height } = (await pdf.getPage(1)).getViewport({ scale: 1 });
        if (isCurrent) setLoad({ status: 'ready', pdf, firstPage: { width, height } });
      })
      .catch((error: unknown) => {
        const isEncrypted = error instanceof Error && error.name === 'PasswordException';
        if (isCurrent) setLoad({ status: 'failed', isEncrypted });
      });
    return () => {
      isCurrent = false;
      setLoad({ status: 'loading' });
      close();
    };
  }, [data]);
  return load;
}
