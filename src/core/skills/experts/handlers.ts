/*
 * Answers the user interface's requests about experts. The list joins what the repository offers
 * with what is installed in the user's workspace, while avatars and rosters come from the unpacked
 * packages alone. The page and column queries go straight to the built-in gallery, even if an
 * external repository is set.
 */
import { join } from 'node:path';
import type { NetworkRoutes, UserScope } from '#core/base';
import { AGENT_WORKSPACE_DIR } from '#shared/agent/agent-files';
import type { BridgeHandlers } from '#shared/bridge/contract';
import { EXPERT_PAGE_TYPE, EXPERT_TEAM_PAGE_TYPE } from '#shared/skills/gallery';
import { type Gallery, forUser } from '../gallery/client.ts';
import { queryColumnByType, queryExpertPage } from '../gallery/expert-pages.ts';
import type { ExpertCatalog } from './catalog-cache.ts';
import { toRepoSummary } from './catalog.ts';
import { mergeExperts, queryExternalRepo } from './expert-list.ts';
import {
  findPackage,
  readInstalledExperts,
  readLocalExpertAvatarDataUrl,
  readMemberAvatars,
  readTeamMemberRoster,
} from './packages.ts';

export interface ExpertHandlersDeps {
  /**
   * A function, as is `catalog`, so each request works with the user of that moment instead of the
   * one at creation.
   */
  user(): UserScope;
  gallery: Gallery;
  catalog(): Pick<ExpertCatalog, 'list' | 'cached'>;
  /** The address of an external repository, or an empty string. */
  readExpertRepoConfig(): Promise<string>;
  routes: NetworkRoutes;
}

/** The operations that need no agent. */
export function createExpertHandlers({ user, gallery, catalog, readExpertRepoConfig, routes }: ExpertHandlersDeps) {
  const workspaceDir = () => join(user().root, AGENT_WORKSPACE_DIR);
  /** What the repository says about its experts. The installed ones can be described without asking it. */
  async function summaries(source?: 'local') {
    const isLocal = source === 'local';
    const external = await readExpertRepoConfig();
    // An external repository replaces the built-in catalog entirely. A local request then gets no
    // descriptions, because the catalog's would belong to another repository.
    if (external) return isLocal ? [] : queryExternalRepo(external, routes);
    const entries = await (isLocal ? catalog().cached() : catalog().list());
    return entries.map(toRepoSummary);
  }
  return {
    async list(source) {
      // The offer is awaited first, so if it rejects, the call fails before the installed packages
      // are read.
      const offered = await forUser(summaries(source));
      const experts = mergeExperts(await readInstalledExperts(workspaceDir()), offered);
      // The merge also returns experts that are merely offered, with the source "repo". A local
      // request needs the offer just to fill gaps, so those rows are dropped here.
      return source === 'local' ? experts.filter((expert) => expert.source === 'local') : experts;
    },
    // An undefined `source` falls back to "local", the folder of installed packages.
    localAvatar: (id, path, source) => readLocalExpertAvatarDataUrl(workspaceDir(), id, path, source),
    queryPage: () => forUser(queryExpertPage(gallery, EXPERT_PAGE_TYPE)),
    queryTeamPage: () => forUser(queryExpertPage(gallery, EXPERT_TEAM_PAGE_TYPE)),
    queryColumn: (query) => forUser(queryColumnByType(gallery, EXPERT_PAGE_TYPE, query)),
    queryTeamColumn: (query) => forUser(queryColumnByType(gallery, EXPERT_TEAM_PAGE_TYPE, query)),
    memberAvatars: (teamId) => readMemberAvatars(workspaceDir(), teamId),
    // A team that is not installed may still be found in the cache. If it is in neither place, the
    // roster is empty.
    async memberRoster(teamId) {
      const team = await findPackage(workspaceDir(), teamId);
      return team ? readTeamMemberRoster(team.dir) : [];
    },
  } satisfies Partial<BridgeHandlers['experts']>;
}
