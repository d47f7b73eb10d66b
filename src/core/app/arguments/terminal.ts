import { defineArguments, folderOwner, text } from './define.ts';

export const terminal = defineArguments('terminal', () => ({
  open: [folderOwner],
  write: [text, text],
  close: [text],
}));
