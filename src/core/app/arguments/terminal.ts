import * as z from 'zod/mini';
import { defineArguments, folderOwner, text } from './define.ts';

export const terminal = defineArguments('terminal', () => ({
  open: [folderOwner],
  write: [text, text],
  resize: [text, z.int().check(z.gte(1), z.lte(2000)), z.int().check(z.gte(1), z.lte(2000))],
  isBusy: [text],
  close: [text],
}));
