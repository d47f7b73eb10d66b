import { useNavigate } from 'react-router-dom';
import { useAppStore } from '../store/index.ts';

/** Returns a function that goes to a conversation. The chat page opens it, or leaves for the home page if it can't. */
export function useOpenConversation() {
  const navigate = useNavigate();
  return async (conversationId: string, focusMessageId?: string): Promise<void> => {
    const { conversations, refreshConversations } = useAppStore.getState();
    // A task's first run creates the conversation, which the list may not have yet.
    if (!conversations.some(({ id }) => id === conversationId)) await refreshConversations();
    void navigate(`/chat/${conversationId}`, { state: { focusMessageId } });
  };
}
