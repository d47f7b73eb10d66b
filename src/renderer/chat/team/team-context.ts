import { createContext, useMemo } from 'react';
import type { ChatMessage } from '#shared/chat/chat';
import { type MemberActivity, memberActivitiesOf } from '../../chat-model/team-timeline.ts';
import { isTeamConversation } from '../../store/conversation-rows.ts';
import { useAppStore } from '../../store/index.ts';
import type { StackMember } from './member-avatar.tsx';

export interface Team {
  activities: readonly MemberActivity[];
  memberDisplayOf(memberId: string): StackMember;
}

/** Defined while the conversation is shown in team layout. */
export const TeamContext = createContext<Team | undefined>(undefined);

/** Returns the conversation's team, as far as its messages show it. */
export function useTeam(conversationId: string, messages: readonly ChatMessage[]): Team | undefined {
  const isTeam = useAppStore((state) =>
    isTeamConversation(state.conversations.find(({ id }) => id === conversationId)),
  );
  return useMemo(() => {
    if (!isTeam && !messages.some(({ memberName }) => memberName)) return undefined;
    const planned = messages
      .flatMap(({ blocks }) => blocks)
      .flatMap((block) => (block.type === 'tool_result' && block.dynamicExpertTeam?.nodes) || []);
    return {
      activities: memberActivitiesOf(messages),
      memberDisplayOf(memberId) {
        const expert = planned.findLast(({ id }) => id === memberId);
        return { id: memberId, name: expert?.label || memberId, avatar: expert?.avatar };
      },
    };
  }, [isTeam, messages]);
}
