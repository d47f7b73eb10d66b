import { operation } from './define.ts';

export const embedded = {
  /** Answers the ticket for the socket of a new page whose sites' data lie in the partition. */
  open: operation<(partition: string) => Promise<string>>(),
};
