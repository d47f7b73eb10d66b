import { operation } from './define.ts';

export const embedded = {
  /** Returns a one-time ticket for opening the socket of a new page in the partition. */
  open: operation<(partition: string) => Promise<string>>(),
};
