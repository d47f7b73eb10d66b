import * as z from 'zod/mini';
import { checkedByHandler, defineArguments } from './define.ts';

export const complain = defineArguments('complain', () => ({
  prepare: [
    z.object({
      content: z.optional(checkedByHandler<string>()),
      contentId: z.optional(checkedByHandler<string>()),
      conversationId: z.optional(checkedByHandler<string>()),
    }),
  ],
}));
