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
  /** Lists all experts, or only the installed ones for "local". */
  list: operation<(source?: 'local') => Promise<ExpertRecord[]>>(),
  install: operation<(expertId: string) => Promise<ExpertInstallResult>>(),
  /** Assigns the expert or team to the conversation. */
  load: operation<(conversationId: string, expertId: string) => Promise<ExpertLoadResult>>(),
  unload: operation<(conversationId: string) => Promise<ExpertUnloadResult>>(),
  getTeamSnapshot: operation<(conversationId: string) => Promise<TeamSnapshot>>(),
  /** In chronological order. */
  getTeamHistory: operation<(conversationId: string) => Promise<TeamEvent[]>>(),

  teamEvent: push<TeamEvent>(),
};
