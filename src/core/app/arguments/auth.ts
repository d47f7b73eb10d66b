import * as z from 'zod/mini';
import { defineArguments, optionalFlag } from './define.ts';

export const auth = defineArguments('auth', () => ({
  logout: [z.optional(z.object({ deleteLocalData: optionalFlag }))],
}));
