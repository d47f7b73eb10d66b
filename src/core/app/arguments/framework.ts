import * as z from 'zod/mini';
import { defineArguments } from './define.ts';

export const framework = defineArguments('framework', () => ({
  switch: [z.enum(['rezuvevoviz', 'cloud'])],
}));
