import type { ExpertAvatar } from './experts.ts';

/** What the agent decides when it looks for experts who could do a task. */

/** On this computer, or fetched and kept for later. */
export type ExpertSource = 'local' | 'cache';

export interface PlannedExpert extends ExpertAvatar {
  id: string;
  label: string;
  /** Names the expert among those who work; each stands once in a plan. */
  subagentType: string;
  task?: string;
  description?: string;
  source?: ExpertSource;
}

export interface DynamicExpertTeamSnapshot {
  planId: string;
  nodes: PlannedExpert[];
  /** The target can use what the source has made. */
  edges: { source: string; target: string }[];
  composedAt: number;
}

/** One expert goes on with the conversation. */
export interface ExpertHandoff {
  planId: string;
  expert: { id: string; name: string; source: ExpertSource; avatar?: string };
  handedOffAt: number;
}

export interface ExpertNoPlanDecision {
  confirmationId: string;
  decision: 'continue' | 'summon';
}

/** What the result of the planning tool tells; nothing for every other tool. */
export interface ExpertToolOutcome {
  dynamicExpertTeam?: DynamicExpertTeamSnapshot;
  expertHandoff?: ExpertHandoff;
  expertHandoffFailedPlanId?: string;
  expertNoPlanDecision?: ExpertNoPlanDecision;
}

export interface ExpertPlanDisplay {
  title: string;
  description?: string;
  candidateHint?: string;
  feedbackPlaceholder?: string;
}

/** A team that the user is asked to agree to. */
export interface ExpertPlan {
  planId: string;
  candidateCount: number;
  members: { id: string; name: string; source: ExpertSource; summary?: string; avatar?: string }[];
  display?: ExpertPlanDisplay;
}

/** The user is asked how to go on without a team. */
export interface ExpertNoPlan {
  confirmationId: string;
  candidateCount: number;
  display?: ExpertPlanDisplay;
}
