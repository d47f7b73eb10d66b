import { useState } from 'react';
import type { ChatMessage } from '#shared/chat/chat';
import { type ChatTurn, filterMainDialogMessages, groupConversationTurns } from '../../chat-model/turns.ts';

/** Groups the main dialog into turns. Unchanged turns keep their identity. */
export function useTurns(messages: readonly ChatMessage[]): ChatTurn[] {
  const group = (previous?: ChatTurn[]) => groupConversationTurns(filterMainDialogMessages(messages), previous);
  const [known, setKnown] = useState(() => ({ messages, turns: group() }));
  if (known.messages === messages) return known.turns;
  const turns = group(known.turns);
  setKnown({ messages, turns });
  return turns;
}
