import type { DynamicExpertTeamSnapshot } from '#shared/skills/expert-plans';
import { resolveDynamicExpertAvatars } from '../../chat-model/subagents.ts';
import { useLocalAvatars } from '../../experts/use-local-avatars.ts';
import { useExpertStore } from '../../store/index.ts';

/** The avatars of a planned team, by node id. */
export function usePlannedAvatars(team: DynamicExpertTeamSnapshot | undefined): Map<string, string> {
  const installed = useExpertStore((state) => (team ? state.experts : undefined));
  const loaded = useLocalAvatars(
    (team?.nodes ?? []).map(({ id, source, avatarPath }) => ({ id, source, avatar: avatarPath })),
  );
  return resolveDynamicExpertAvatars(
    team,
    installed?.filter(({ source }) => source === 'local'),
    loaded,
  );
}
