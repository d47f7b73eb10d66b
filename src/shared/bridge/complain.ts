import { operation } from './define.ts';

export const complain = {
  /** Stores the complaint for the complaint page to request, and returns that page's URL. */
  prepare:
    operation<
      (complaint: { content?: string; contentId?: string; conversationId?: string }) => Promise<{ url: string }>
    >(),
};
