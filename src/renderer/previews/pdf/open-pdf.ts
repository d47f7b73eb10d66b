// The legacy build also runs in browsers that are a few releases old.
import { getDocument, GlobalWorkerOptions, type PDFDocumentProxy, PDFWorker } from 'pdfjs-dist/legacy/build/pdf.mjs';
// oxlint-disable-next-line import/default -- The bundler supplies this export.
import workerUrl from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?worker&url';
import { delay } from '#shared/lib/async';

const CLOSE_TIMEOUT_MS = 2000;

// Each document gets a worker of its own, so closing it frees all its memory and a stuck one blocks no other.
GlobalWorkerOptions.workerSrc = workerUrl;

/** vite.config.ts copies these folders next to the page. */
const dataFolder = (name: string) => new URL(`/${name}/`, location.href).href;

let spareWorker: PDFWorker | undefined;

/** Starts the worker for the next document, which takes longer than reading most files. */
export function preparePdfWorker(): void {
  spareWorker ??= new PDFWorker();
}

export function openPdf(data: ArrayBuffer): { opened: Promise<PDFDocumentProxy>; close(): void } {
  const worker = spareWorker ?? new PDFWorker();
  spareWorker = undefined;
  const task = getDocument({
    worker,
    // The bytes are moved to the worker.
    data: data.slice(0),
    useSystemFonts: true,
    isEvalSupported: false,
    cMapUrl: dataFolder('cmaps'),
    cMapPacked: true,
    standardFontDataUrl: dataFolder('standard_fonts'),
    wasmUrl: dataFolder('wasm'),
    iccUrl: dataFolder('iccs'),
  });
  return {
    opened: task.promise,
    close() {
      // A worker that is stuck never confirms.
      void Promise.race([task.destroy().catch(() => undefined), delay(CLOSE_TIMEOUT_MS)]).then(() => worker.destroy());
    },
  };
}
