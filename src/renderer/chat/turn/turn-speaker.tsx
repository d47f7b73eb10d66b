import type { ChatMessage, ExpertIdentity } from '#shared/chat/chat';
import type { ChatRun } from '../../chat-model/run.ts';
import type { ChatTurn } from '../../chat-model/turns.ts';
import { useExpertHandoffAvatar } from '../../experts/use-local-avatars.ts';
import { MemberAvatarImg, TeamAvatarStack } from '../team/member-avatar.tsx';
import type { Team } from '../team/team-context.ts';
import styles from './task-turn.module.css';

interface TurnSpeakerProps {
  turn: ChatTurn;
  run?: Pick<ChatRun, 'expertIdentity'>;
  /** Defined in team layout. */
  team?: Team;
}

/** Names the expert or team that answers. The default agent is named only for screen readers. */
export function TurnSpeaker({ turn, run, team }: TurnSpeakerProps) {
  const expert = turn.responses.map(expertOf).findLast(Boolean) ?? run?.expertIdentity;
  const handoffAvatar = useExpertHandoffAvatar(
    turn.responses.findLast(({ handoffPhase }) => handoffPhase === 'after')?.expertHandoff,
  );
  if (!expert && !team) return <span className="visually-hidden">助手：</span>;
  return (
    <div className={styles.speaker} data-testid="chat-speaker">
      {team ? (
        <TeamAvatarStack members={team.members} />
      ) : (
        expert && <MemberAvatarImg memberId={expert.name} name={expert.name} avatar={handoffAvatar ?? expert.avatar} />
      )}
      {expert?.name ?? team?.name}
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
