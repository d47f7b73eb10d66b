import { createContext, use } from 'react';
import type { AnswerFiles } from '../../artifacts/artifacts.ts';

/** What all turns of a chat page share. */
export interface ChatScope {
  conversationId: string;
  isCloud: boolean;
  /** The task's folder on this computer, once it is known. */
  hostPath?: string;
  onOpenArtifacts(): void;
  /**
   * Opens a path or URL in the dock, or a file that the window may not read in its own application. `answer` is given if
   * the target is a name that the agent has written there.
   */
  onOpenFilePreview(target: string, answer?: AnswerFiles): void;
}

export const ChatScopeContext = createContext<ChatScope | undefined>(undefined);

export function useChatScope(): ChatScope {
  return use(ChatScopeContext)!;
}

/** The answer around a link or a picture. */
export const AnswerContext = createContext<AnswerFiles | undefined>(undefined);

/** The user's points, or undefined until they are known. Separate from the scope because every turn changes it. */
export const BalanceContext = createContext<number | undefined>(undefined);
