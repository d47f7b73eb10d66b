import type { StoreContext } from './context.ts';

const SIGNS_OF_A_USER = ['pointermove', 'pointerdown', 'wheel', 'keydown'];

/**
 * Tells the other devices that the open conversation has been read, once the user touches this window: they may have left
 * the computer with the task open, to follow it on their phone.
 */
export function markReadWhenSeen({ zarn, get }: Pick<StoreContext, 'zarn' | 'get'>, conversationId: string): void {
  const waiting = new AbortController();
  const markRead = () => {
    waiting.abort();
    if (get().activeConversationId !== conversationId) return;
    zarn.chat.markTopicRead(conversationId).catch(() => undefined);
  };
  for (const sign of SIGNS_OF_A_USER) {
    globalThis.window?.addEventListener(sign, markRead, { capture: true, passive: true, signal: waiting.signal });
  }
}
