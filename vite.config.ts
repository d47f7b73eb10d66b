import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

export default defineConfig({
  root: join(import.meta.dirname, 'src/renderer'),
  plugins: [react()],
  build: {
    outDir: join(import.meta.dirname, process.env.ZARN_BUILD_DIR ?? 'build', 'renderer'),
    emptyOutDir: true,
    target: 'chrome120',
    chunkSizeWarningLimit: 2000,
  },
});
