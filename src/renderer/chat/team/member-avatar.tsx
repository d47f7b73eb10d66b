import { useState } from 'react';
import { useIsReachable } from '../../markdown/use-web-access.ts';
import { subagentAvatarColor, subagentInitial } from '../../ui/letter-avatar.ts';
import styles from './member-avatar.module.css';

interface MemberAvatarProps {
  /** Determines the colour of the letter tile. */
  memberId: string;
  name: string;
  avatar?: string;
  /** The letter for an empty name. */
  fallback?: string;
}

/** The picture of an expert or sub-agent, or their initial if it is missing or fails to load. */
export function MemberAvatarImg({ memberId, name, avatar, fallback }: MemberAvatarProps) {
  const [failed, setFailed] = useState<string>();
  // An expert's package, and so the address, may be the agent's work.
  const isReachable = useIsReachable(avatar);
  if (avatar && avatar !== failed && isReachable && /^(?:https?:\/\/|data:image\/)/i.test(avatar)) {
    return (
      <img
        className={styles.avatar}
        src={avatar}
        alt=""
        referrerPolicy="no-referrer"
        onError={() => setFailed(avatar)}
      />
    );
  }
  return (
    <span
      className={styles.avatar}
      style={subagentAvatarColor(memberId)}
      data-initial={subagentInitial(name, fallback)}
      aria-hidden
    />
  );
}

export interface StackMember {
  id: string;
  name: string;
  avatar?: string;
}

const STACK_SIZE = 6;
const WHOLE_TEAM: StackMember = { id: 'team', name: '团队' };

export function TeamAvatarStack({ members }: { members: readonly StackMember[] }) {
  const shown = members.length > 0 ? members.slice(0, STACK_SIZE) : [WHOLE_TEAM];
  const restCount = members.length - STACK_SIZE;
  return (
    <span className={styles.stack} data-testid="chat-team-avatars">
      {shown.map(({ id, name, avatar }, index) => (
        <span key={id} title={name} style={{ zIndex: STACK_SIZE - index }}>
          <MemberAvatarImg memberId={id} name={name} avatar={avatar} fallback="?" />
        </span>
      ))}
      {restCount > 0 && <span className={styles.rest} title={`还有 ${restCount} 位成员`}>{`+${restCount}`}</span>}
    </span>
  );
}
