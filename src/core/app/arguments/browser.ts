import * as z from 'zod/mini';
import { defineArguments, text } from './define.ts';

export const browser = defineArguments('browser', () => ({
  registerTab: [text, z.number(), text],
}));
