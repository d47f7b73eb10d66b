import * as z from 'zod/mini';
import { checkedByHandler, defineArguments } from './define.ts';

export const localFs = defineArguments('localFs', () => {
  const number = z.optional(checkedByHandler<number>());
  return {
    listDirectory: [
      checkedByHandler<string>(),
      z.optional(z.object({ offset: number, limit: number, withHidden: z.optional(z.boolean()) })),
    ],
    trash: [z.string()],
    rename: [checkedByHandler<string>(), checkedByHandler<string>()],
  };
});
