import type { ChatMessage, ExpertIdentity } from '#shared/chat/chat';
import type { ChatRun } from '../../chat-model/run.ts';
import type { ChatTurn } from '../../chat-model/turns.ts';
import { MemberAvatarImg, type StackMember, TeamAvatarStack } from '../team/member-avatar.tsx';
import styles from './task-turn.module.css';

interface TurnSpeakerProps {
  turn: ChatTurn;
  run?: ChatRun;
  /** Defined in team layout. */
  members?: readonly StackMember[];
}

/** Names the expert or team that answers. Renders nothing for the default agent. */
export function TurnSpeaker({ turn, run, members }: TurnSpeakerProps) {
  const expert = turn.responses.map(expertOf).findLast(Boolean) ?? run?.expertIdentity;
  if (!expert && !members) return null;
  return (
    <div className={styles.speaker} data-testid="chat-speaker">
      {members ? (
        <TeamAvatarStack members={members} />
      ) : (
        expert && <MemberAvatarImg memberId={expert.name} name={expert.name} avatar={expert.avatar} />
      )}
      {expert?.name ?? '专家团'}
    </div>
  );
}

function expertOf({
  handoffPhase,
  expertHandoff,
  expertIdentity,
  expertName,
}: ChatMessage): ExpertIdentity | undefined {
  if (handoffPhase) return handoffPhase === 'after' ? expertHandoff?.expert : undefined;
  return expertIdentity ?? (expertName ? { name: expertName } : undefined);
}
