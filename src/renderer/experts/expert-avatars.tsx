import { useId, useState } from 'react';
import type { ExpertRecord } from '#shared/skills/experts';
import { useIsReachable } from '../markdown/use-web-access.ts';
import { hueOf } from '../ui/avatar-style.ts';
import { isDirectAvatar } from './use-local-avatars.ts';
import styles from './experts.module.css';

const STACKED_MEMBERS = 3;

interface AvatarProps {
  /** Determines the colours of the generated picture. */
  seed: string;
  size: number;
  /** A square with rounded corners instead of a circle. */
  rounded?: boolean;
}

function AiExpertAvatar({ seed, size, rounded }: AvatarProps) {
  const gradient = useId();
  const hue = hueOf(seed);
  const ink = `hsl(${hue} 45% 38%)`;
  return (
    <svg className={styles.avatar} data-rounded={rounded} width={size} height={size} viewBox="0 0 56 56" aria-hidden>
      <linearGradient id={gradient} x2="1" y2="1">
        <stop stopColor={`hsl(${hue} 60% 92%)`} />
        <stop offset="1" stopColor={`hsl(${(hue + 28) % 360} 65% 84%)`} />
      </linearGradient>
      <rect width="56" height="56" rx="12" fill={`url(#${gradient})`} />
      <rect x="13" y="19" width="30" height="24" rx="9" fill="#fff" opacity="0.85" />
      <path d="M28 19v-6M23.5 36q4.5 3.5 9 0" fill="none" stroke={ink} strokeWidth="2" strokeLinecap="round" />
      <g fill={ink}>
        <circle cx="28" cy="12" r="2.5" />
        <circle cx="22.5" cy="29" r="2.2" />
        <circle cx="33.5" cy="29" r="2.2" />
      </g>
    </svg>
  );
}

/** The image, or a generated face if there is none or it fails to load. */
export function Portrait({ src, title, ...look }: AvatarProps & { src?: string; title?: string }) {
  const [failed, setFailed] = useState<string>();
  if (!src || src === failed) return <AiExpertAvatar {...look} />;
  return (
    <img
      className={styles.avatar}
      data-rounded={look.rounded}
      width={look.size}
      height={look.size}
      src={src}
      title={title}
      alt=""
      referrerPolicy="no-referrer"
      onError={() => setFailed(src)}
    />
  );
}

export function MemberAvatar({
  member,
  size,
}: {
  member: { id: string; name: string; avatar?: string };
  size: number;
}) {
  const { id, name, avatar } = member;
  const isReachable = useIsReachable(avatar);
  return (
    <Portrait src={isReachable && isDirectAvatar(avatar) ? avatar : undefined} title={name} seed={id} size={size} />
  );
}

/** The package of an expert on this computer, and so the address, may be the agent's work. */
function ExpertPortrait({ expert, ...look }: Omit<AvatarProps, 'seed'> & { expert: ExpertRecord }) {
  const isReachable = useIsReachable(expert.source === 'local' ? expert.avatar : undefined);
  return <Portrait src={isReachable ? expert.avatar : undefined} seed={expert.id} {...look} />;
}

/** A team's first members, or the expert's own avatar. */
export function StackedAvatars({ expert, size = 56 }: { expert: ExpertRecord; size?: number }) {
  const members = expert.members?.slice(0, STACKED_MEMBERS) ?? [];
  if (members.length === 0) return <ExpertPortrait expert={expert} size={size} />;
  const memberSize = Math.round(size * 0.62);
  const shift = Math.round(memberSize * 0.55);
  return (
    <span className={styles.stack} style={{ width: memberSize + shift * (members.length - 1), height: memberSize }}>
      {members.map((member, index) => (
        <span key={index} style={{ left: index * shift, zIndex: STACKED_MEMBERS - index }}>
          <MemberAvatar member={member} size={memberSize} />
        </span>
      ))}
    </span>
  );
}

export function ExpertCardIcon({ expert }: { expert: ExpertRecord }) {
  if (expert.members?.length) return <StackedAvatars expert={expert} size={45} />;
  return <ExpertPortrait expert={expert} size={28} rounded />;
}
