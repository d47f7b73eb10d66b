import * as z from 'zod/mini';
import { defineArguments, optionalNumber, text } from './define.ts';

export const localFs = defineArguments('localFs', () => ({
  listDirectory: [text, z.optional(z.object({ offset: optionalNumber, limit: optionalNumber }))],
  rename: [text, text],
}));
