import * as z from 'zod/mini';
import { defineArguments, texts } from './define.ts';

export const dock = defineArguments('dock', () => ({
  watchFiles: [z.object({ paths: texts })],
}));
