import type { ChatRun } from '../../chat-model/run.ts';
import { type AskedExpert, expertOfTurn } from '../../chat-model/turn-expert.ts';
import type { ChatTurn } from '../../chat-model/turns.ts';
import { useExpertHandoffAvatar } from '../../experts/use-local-avatars.ts';
import { useExpertStore } from '../../store/index.ts';
import { MemberAvatarImg, TeamAvatarStack } from '../team/member-avatar.tsx';
import type { Team } from '../team/team-context.ts';
import styles from './task-turn.module.css';

interface TurnSpeakerProps {
  turn: ChatTurn;
  run?: Pick<ChatRun, 'expertIdentity'>;
  asked?: AskedExpert;
  /** Defined in team layout. */
  team?: Team;
}

/** Names the expert or team that answers. The default agent is named only for screen readers. */
export function TurnSpeaker({ turn, run, asked, team }: TurnSpeakerProps) {
  const expert = expertOfTurn(turn, run, asked);
  const askedAvatar = useExpertStore(({ byId }) =>
    expert?.name === asked?.name ? byId(asked?.id)?.avatar : undefined,
  );
  const handoffAvatar = useExpertHandoffAvatar(
    turn.responses.findLast(({ handoffPhase }) => handoffPhase === 'after')?.expertHandoff,
  );
  if (!expert && !team) return <span className="visually-hidden">助手：</span>;
  return (
    <div className={styles.speaker} data-testid="chat-speaker">
      {team ? (
        <TeamAvatarStack members={team.members} />
      ) : (
        expert && (
          <MemberAvatarImg
            memberId={expert.name}
            name={expert.name}
            avatar={handoffAvatar ?? expert.avatar ?? askedAvatar}
          />
        )
      )}
      {expert?.name ?? team?.name}
    </div>
  );
}
