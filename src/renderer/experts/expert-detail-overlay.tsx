import { useState } from 'react';
import type { ExpertMember, ExpertRecord } from '#shared/skills/experts';
import type { ExpertMemberInfo } from '#shared/skills/market';
import { ORVASH_PAGE, useOverlayPage } from '../analytics/index.ts';
import { useExpertStore } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { DetailModal, ExamplePrompts } from '../ui/page/catalog.tsx';
import { useAction } from '../ui/use-action.ts';
import { CloudSwitchConfirmModal } from './cloud-switch-modal.tsx';
import { reportExpertClick, useExpertErrors, useSummonExpert } from './expert-actions.ts';
import { MemberAvatar, Portrait, StackedAvatars } from './expert-avatars.tsx';
import { marketContentToExpert } from './market-content.ts';
import styles from './experts.module.css';

const ONE_LINE_LENGTH = 40;

/**
 * Shows no details for an unknown id. It also hosts the page's cloud switch dialog, which takes Escape for itself only
 * as a child of the details.
 */
export function ExpertDetailOverlay({ expertId, onClose }: { expertId?: string; onClose(): void }) {
  const listed = useExpertStore((state) => state.byId(expertId));
  const { agent, team } = useExpertStore((state) => state.pageColumns);
  const [agentItem, teamItem] = [agent, team].map((columns) =>
    columns.flatMap(({ contents }) => contents).find(({ id }) => id === expertId),
  );
  const item = agentItem ?? teamItem;
  const expert = item ? marketContentToExpert(item, agentItem ? 'agent' : 'team', listed) : listed;
  if (!expert) return <CloudSwitchConfirmModal />;
  return <ExpertDetail expert={expert} memberInfos={item?.memberInfos} onClose={onClose} />;
}

interface ExpertDetailProps {
  expert: ExpertRecord;
  memberInfos?: ExpertMemberInfo[];
  onClose(): void;
}

function ExpertDetail({ expert, memberInfos = [], onClose }: ExpertDetailProps) {
  const { id, displayName, profession, description, quickPrompts, members = [], available } = expert;
  const [errors, onError] = useExpertErrors();
  const { summon } = useSummonExpert(onError);
  const { busy, run } = useAction();
  useOverlayPage(ORVASH_PAGE.expertDetail);

  // A summon that goes ahead leaves the page, which closes the overlay.
  const start = (prompt?: string) =>
    void run(() => {
      reportExpertClick('expertDetail', 'try', expert, { ext_info: prompt ?? quickPrompts[0] ?? '' });
      return summon(expert, prompt);
    }, '召唤专家失败');

  return (
    <DetailModal
      icon={<StackedAvatars expert={expert} />}
      title={displayName}
      meta={profession}
      error={errors[id] || expert.unavailableReason}
      onClose={onClose}
      actions={
        <Button kind="primary" disabled={busy || !available} onClick={() => start()}>
          召唤
        </Button>
      }
    >
      <p>{description || '暂无介绍'}</p>
      <ExamplePrompts prompts={quickPrompts} disabled={busy || !available} onChoose={start} />
      {members.length + memberInfos.length > 0 && <h3>成员</h3>}
      {members.map((member, index) => (
        <TeamMemberCard key={index} member={member} />
      ))}
      {memberInfos
        .filter((info) => !members.some(({ name }) => name === info.name))
        .map((member, index) => (
          <CloudMemberInfoCard key={index} member={member} />
        ))}
      <CloudSwitchConfirmModal />
    </DetailModal>
  );
}

function TeamMemberCard({ member }: { member: ExpertMember }) {
  const [isOpen, setOpen] = useState(false);
  const duty = <span>{member.description || '（无职责描述）'}</span>;
  return (
    <div className={styles.member}>
      <MemberAvatar member={member} size={36} />
      <div>
        <p>{member.name}</p>
        {member.description.length > ONE_LINE_LENGTH ? (
          <button type="button" className={styles.duty} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
            {duty}
            <span className={styles.more}>{isOpen ? ' 收起' : ' 展开'}</span>
          </button>
        ) : (
          <p className={styles.duty}>{duty}</p>
        )}
      </div>
    </div>
  );
}

function CloudMemberInfoCard({ member: { name, description, avatar, type } }: { member: ExpertMemberInfo }) {
  return (
    <div className={styles.member}>
      <Portrait src={avatar} title={name} seed={name || description} size={40} />
      <div>
        <p className={styles.duty} title={description}>
          <span>{description || '（无介绍）'}</span>
        </p>
        <p>
          {type === 'leader' && <span className={styles.badge}>主理人</span>}
          {name}
        </p>
      </div>
    </div>
  );
}
