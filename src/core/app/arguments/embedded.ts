import { defineArguments, text } from './define.ts';

export const embedded = defineArguments('embedded', () => ({
  open: [text],
}));
