import { X } from 'lucide-react';
import { useState } from 'react';
import { useIsReachable } from '../../markdown/use-web-access.ts';
import { ConfirmModal } from '../../ui/confirm-modal.tsx';
import { subagentAvatarColor, subagentInitial } from '../../ui/letter-avatar.ts';
import type { ComposerExpert } from './use-composer-expert.ts';
import styles from './expert-chip.module.css';

/** The chip of the composer's expert, and the question that precedes leaving a team. */
export function CurrentExpert({ expert }: { expert: ComposerExpert }) {
  const { expertId, identity } = expert;
  return (
    <>
      {expertId && (
        <ExpertChip
          expertId={expertId}
          displayName={identity?.name}
          avatar={identity?.avatar}
          busy={expert.expertBusy}
          onUnload={expert.unloadExpert}
        />
      )}
      {expert.isSwitchPending && (
        <ConfirmModal
          title="切换专家团将开启新对话"
          desc="当前对话使用过专家团协作，切换到其他专家需要开启新对话。"
          confirmText="确认"
          onClose={expert.cancelSwitch}
          onConfirm={expert.confirmSwitch}
        />
      )}
    </>
  );
}

interface ExpertLook {
  expertId: string;
  displayName?: string;
  avatar?: string;
}

/** The button acts only while it shows the close mark. Keyboard users have an item in the experts menu. */
function ExpertChip({ busy, onUnload, ...look }: ExpertLook & { busy: boolean; onUnload(): void }) {
  const [isHovered, setHovered] = useState(false);
  const name = look.displayName || look.expertId;
  return (
    <span className={styles.chip} data-testid="composer-expert">
      <button
        type="button"
        className={styles.button}
        title={isHovered ? '退出专家（回到默认助手）' : `当前专家：${name}`}
        aria-label={`退出专家 ${name}`}
        disabled={busy}
        onPointerEnter={() => setHovered(true)}
        onPointerLeave={() => setHovered(false)}
        onClick={(event) => event.currentTarget.matches(':hover') && onUnload()}
      >
        <ExpertMenuAvatar {...look} />
        <X />
      </button>
      <span className={styles.name}>{name}</span>
    </span>
  );
}

export function ExpertMenuAvatar({ expertId, displayName, avatar }: ExpertLook) {
  // An expert's package, and so the address, may be the agent's work.
  const isReachable = useIsReachable(avatar);
  if (avatar && isReachable) return <img className={styles.avatar} src={avatar} alt="" referrerPolicy="no-referrer" />;
  return (
    <span
      className={styles.avatar}
      style={subagentAvatarColor(expertId)}
      data-initial={subagentInitial(displayName || expertId)}
      aria-hidden
    />
  );
}
