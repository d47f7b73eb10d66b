import { checkedByHandler, defineArguments } from './define.ts';

export const log = defineArguments('log', () => ({
  write: [checkedByHandler<'info' | 'warn' | 'error'>(), checkedByHandler<string>()],
}));
