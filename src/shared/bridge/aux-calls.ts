// Windows reserves the file name "aux", with any extension.
import { operation } from './define.ts';

/** Identifies a composer: by its conversation, or by a key of its own for a new task. */
export interface PolishTarget {
  conversationId?: string;
  draftKey?: string;
}

export interface PolishRequest extends PolishTarget {
  draft: string;
}

/** Small model calls beside the agent. A newer call for the same conversation or key cancels the older one. */
export const aux = {
  suggestTitles: operation<(conversationId: string) => Promise<string[]>>(),
  polish: operation<(request: PolishRequest) => Promise<{ text: string }>>(),
  cancelPolish: operation<(target: PolishTarget) => Promise<void>>(),
  suggestCronNames: operation<(prompt: string, key?: string) => Promise<string[]>>(),
};
