import type { MemoryModifyResult, MemoryProfile, MemoryResetResult, MemorySettings } from '../agent/memory.ts';
import type {
  ExpertInstallResult,
  ExpertLoadResult,
  ExpertRecord,
  ExpertUnloadResult,
  TeamEvent,
  TeamSnapshot,
} from '../skills/experts.ts';
import type { SkillDetail, SkillRecord } from '../skills/skills.ts';

export interface SkillsOperations {
  /** Empty also while the agent can't be reached. */
  list(): Promise<SkillRecord[]>;
  getDetail(skillId: string): Promise<SkillDetail>;
  install(slug: string): Promise<SkillRecord>;
  uninstall(skillId: string): Promise<void>;
  setEnabled(skillId: string, enabled: boolean): Promise<void>;
}

export interface ExpertsOperations {
  /** All that there are, or only the installed ones. */
  list(source?: 'local'): Promise<ExpertRecord[]>;
  install(expertId: string): Promise<ExpertInstallResult>;
  /** From now on the expert or the team works in the conversation. */
  load(conversationId: string, expertId: string): Promise<ExpertLoadResult>;
  unload(conversationId: string): Promise<ExpertUnloadResult>;
  getTeamSnapshot(conversationId: string): Promise<TeamSnapshot>;
  /** In the order in which it happened. */
  getTeamHistory(conversationId: string): Promise<TeamEvent[]>;
}

export interface ExpertsPushes {
  teamEvent: TeamEvent;
}

export interface MemoryOperations {
  getSettings(): Promise<MemorySettings>;
  setSettings(enabled: boolean): Promise<MemorySettings>;
  getProfile(): Promise<MemoryProfile>;
  /** Fails unless everything is gone for certain. */
  resetProfile(): Promise<MemoryResetResult>;
  /** Changes what is remembered as the user says in his own words. */
  modifyProfile(change: { instruction: string }): Promise<MemoryModifyResult>;
}
