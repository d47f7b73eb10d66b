// The legacy build also runs in browsers that are a few releases old.
import { getDocument, GlobalWorkerOptions, type PDFDocumentLoadingTask } from 'pdfjs-dist/legacy/build/pdf.mjs';
// oxlint-disable-next-line import/default -- The bundler supplies this export.
import workerUrl from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?worker&url';

// Each document gets a worker of its own, so closing it frees all its memory and a stuck one blocks no other.
GlobalWorkerOptions.workerSrc = workerUrl;

/** vite.config.ts copies these folders next to the page. */
const dataFolder = (name: string) => new URL(`/${name}/`, location.href).href;

export function openPdf(data: ArrayBuffer): PDFDocumentLoadingTask {
  return getDocument({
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
}
