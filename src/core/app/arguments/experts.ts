import * as z from 'zod/mini';
import { defineArguments, text } from './define.ts';

export const experts = defineArguments('experts', () => ({
  list: [z.optional(z.literal('local'))],
  install: [text],
  load: [text, text],
  unload: [text],
  getTeamSnapshot: [text],
  getTeamHistory: [text],
}));
