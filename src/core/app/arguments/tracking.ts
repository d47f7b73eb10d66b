import { defineArguments, text } from './define.ts';

export const tracking = defineArguments('tracking', () => ({
  report: [text],
}));
