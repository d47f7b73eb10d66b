import * as z from 'zod/mini';
import { defineArguments, flag, text } from './define.ts';

export const memory = defineArguments('memory', () => ({
  setSettings: [flag],
  modifyProfile: [z.object({ instruction: text })],
}));
