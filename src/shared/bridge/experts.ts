import type {
  ExpertInstallResult,
  ExpertLoadResult,
  ExpertRecord,
  ExpertUnloadResult,
  TeamEvent,
  TeamSnapshot,
} from '../skills/experts.ts';
import { operation, push } from './define.ts';

export const experts = {
  /** All that there are, or only the installed ones. */
  list: operation<(source?: 'local') => Promise<ExpertRecord[]>>(),
  install: operation<(expertId: string) => Promise<ExpertInstallResult>>(),
  /** From now on the expert or the team works in the conversation. */
  load: operation<(conversationId: string, expertId: string) => Promise<ExpertLoadResult>>(),
  unload: operation<(conversationId: string) => Promise<ExpertUnloadResult>>(),
  getTeamSnapshot: operation<(conversationId: string) => Promise<TeamSnapshot>>(),
  /** In the order in which it happened. */
  getTeamHistory: operation<(conversationId: string) => Promise<TeamEvent[]>>(),

  teamEvent: push<TeamEvent>(),
};
