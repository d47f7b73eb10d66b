import { cpSync } from 'node:fs';
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/** The PDF viewer fetches these by name when a document needs them, so they can't be bundled. */
const copyPdfData: Plugin = {
  name: 'copy-pdf-data',
  writeBundle({ dir }) {
    for (const folder of ['cmaps', 'standard_fonts', 'wasm', 'iccs']) {
      cpSync(join(import.meta.dirname, 'node_modules/pdfjs-dist', folder), join(dir!, folder), { recursive: true });
    }
  },
};

/** Replaces the ZIP library of the slide renderer only. The file says why. */
const slideZipReader: Plugin = {
  name: 'slide-zip-reader',
  enforce: 'pre',
  resolveId(id, importer) {
    if (id !== 'jszip' || !importer?.includes('pptx-renderer')) return undefined;
    return join(import.meta.dirname, 'src/renderer/previews/slides/file/zip-reader.ts');
  },
};

export default defineConfig({
  root: join(import.meta.dirname, 'src/renderer'),
  plugins: [react(), copyPdfData, slideZipReader],
  // The default build of the workbook library replaces built-in functions with slow polyfills.
  resolve: { alias: [{ find: /^exceljs$/, replacement: 'exceljs/dist/exceljs.bare.min.js' }] },
  // Lets a worker load parts of itself on demand.
  worker: { format: 'es' },
  build: {
    outDir: join(import.meta.dirname, process.env.ZARN_BUILD_DIR ?? 'build', 'renderer'),
    emptyOutDir: true,
    target: 'chrome120',
    // The ready-made parts of the editors are that large. They load with the first such file.
    chunkSizeWarningLimit: 8000,
    rolldownOptions: {
      output: {
        // One file for the first screen: the browser takes longer to request many small files than to run them.
        codeSplitting: { groups: [{ name: 'start', tags: ['$initial'] }] },
      },
    },
  },
});
