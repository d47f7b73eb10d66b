import * as z from 'zod/mini';
import { defineArguments, optionalText, text } from './define.ts';

export const aux = defineArguments('aux', () => {
  const target = { conversationId: optionalText, draftKey: optionalText };
  return {
    suggestTitles: [text],
    polish: [z.object({ ...target, draft: text })],
    cancelPolish: [z.object(target)],
    suggestCronNames: [text, optionalText],
  };
});
