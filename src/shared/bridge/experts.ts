import type {
  ExpertInstallResult,
  ExpertLoadResult,
  ExpertRecord,
  ExpertType,
  ExpertUnloadResult,
  TeamEvent,
  TeamRosterMember,
  TeamSnapshot,
} from '../skills/experts.ts';
import type { ExpertColumnPage, ExpertPage, MarketColumnQuery } from '../skills/market.ts';
import { operation, push } from './define.ts';

export const experts = {
  /** Lists all experts, or only the installed ones for "local". */
  list: operation<(source?: 'local') => Promise<ExpertRecord[]>>(),
  /** Returns an image of an installed or cached package as a data URL, or undefined if it can't be used. */
  localAvatar: operation<(expertId: string, avatarPath: string, source?: string) => Promise<string | undefined>>(),
  queryPage: operation<() => Promise<ExpertPage>>(),
  queryTeamPage: operation<() => Promise<ExpertPage>>(),
  queryColumn: operation<(query: MarketColumnQuery) => Promise<ExpertColumnPage>>(),
  queryTeamColumn: operation<(query: MarketColumnQuery) => Promise<ExpertColumnPage>>(),
  /** Image URLs by member id. `teamId` is the team's expert id. */
  memberAvatars: operation<(teamId: string) => Promise<Record<string, string>>>(),
  /** The members of an installed or cached team, its lead first. */
  memberRoster: operation<(teamId: string) => Promise<TeamRosterMember[]>>(),
  install: operation<(expertId: string) => Promise<ExpertInstallResult>>(),
  /** Assigns the expert or team to the conversation. The type counts if the agent names none. */
  load: operation<(conversationId: string, expertId: string, expertType?: ExpertType) => Promise<ExpertLoadResult>>(),
  unload: operation<(conversationId: string) => Promise<ExpertUnloadResult>>(),
  getTeamSnapshot: operation<(conversationId: string) => Promise<TeamSnapshot>>(),
  /** In chronological order. */
  getTeamHistory: operation<(conversationId: string) => Promise<TeamEvent[]>>(),

  teamEvent: push<TeamEvent>(),
};
