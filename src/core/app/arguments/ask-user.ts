import * as z from 'zod/mini';
import { defineArguments, optionalText, text, texts } from './define.ts';

export const askUser = defineArguments('askUser', () => ({
  resolve: [text, z.array(z.object({ question: text, selected_options: texts, custom_input: optionalText }))],
}));
