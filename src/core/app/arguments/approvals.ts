import { defineArguments, text } from './define.ts';

export const approvals = defineArguments('approvals', () => ({
  resolve: [text, text],
}));
