import { LogOut, Plus, UserRound } from 'lucide-react';
import { useEffect } from 'react';
import { buildExpertMenuSlots, buildMyExpertsList } from '../../store/experts/expert-lists.ts';
import { useExpertStore } from '../../store/index.ts';
import { MenuItem, MenuSeparator, SubMenu } from '../../ui/menu.tsx';
import { ExpertMenuAvatar } from './expert-chip.tsx';
import type { ComposerExpert } from './use-composer-expert.ts';

export function ExpertMenu({ expert }: { expert: ComposerExpert }) {
  return (
    <SubMenu icon={<UserRound />} label="专家">
      <ExpertItems expert={expert} />
    </SubMenu>
  );
}

function ExpertItems({ expert }: { expert: ComposerExpert }) {
  const { conversationId, expertId } = expert;
  const { localExperts, experts, summonedExperts, recentExpertIds, pinPendingExpert, pinnedBySummon, refreshLocal } =
    useExpertStore();
  useEffect(() => void refreshLocal(), [refreshLocal]);
  const mine = buildMyExpertsList([...experts, ...localExperts], summonedExperts, []);
  const isPinned = conversationId ? pinnedBySummon[conversationId] === expertId : pinPendingExpert;
  const slots = buildExpertMenuSlots(mine, expertId, recentExpertIds, undefined, isPinned);

  return (
    <>
      {slots.map((slot) => (
        <MenuItem
          key={slot.id}
          icon={<ExpertMenuAvatar expertId={slot.id} displayName={slot.displayName} avatar={slot.avatar} />}
          hint={slot.profession}
          checked={slot.id === expertId}
          onSelect={() => expert.selectExpert(slot)}
        >
          {slot.displayName}
        </MenuItem>
      ))}
      {slots.length > 0 && <MenuSeparator />}
      <MenuItem icon={<Plus />} onSelect={expert.browseExperts}>
        召唤更多专家
      </MenuItem>
      {expertId && (
        <MenuItem icon={<LogOut />} disabled={expert.expertBusy} onSelect={expert.unloadExpert}>
          退出专家
        </MenuItem>
      )}
    </>
  );
}
