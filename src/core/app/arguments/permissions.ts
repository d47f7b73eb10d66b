import * as z from 'zod/mini';
import { defineArguments, text } from './define.ts';

export const permissions = defineArguments('permissions', () => ({
  setLimit: [text, z.enum(['default', 'auto_approve', 'full_access'])],
}));
