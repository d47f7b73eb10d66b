import { operation } from './define.ts';

export const complain = {
  /** Answers the address of the complaint centre, which will ask for what was given here. */
  prepare:
    operation<
      (complaint: { content?: string; contentId?: string; conversationId?: string }) => Promise<{ url: string }>
    >(),
};
