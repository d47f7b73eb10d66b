import type { ExpertAvatar } from './experts.ts';

/** Results of the agent's search for experts that fit a task. */

/** Installed locally, or downloaded to the cache. */
export type ExpertSource = 'local' | 'cache';

export interface PlannedExpert extends ExpertAvatar {
  id: string;
  label: string;
  /** Identifies the expert's subagent; unique within a plan. */
  subagentType: string;
  task?: string;
  description?: string;
  source?: ExpertSource;
}

export interface DynamicExpertTeamSnapshot {
  planId: string;
  nodes: PlannedExpert[];
  /** The target may use the output of the source. */
  edges: { source: string; target: string }[];
  composedAt: number;
}

/** A single expert takes over the conversation. */
export interface ExpertHandoff {
  planId: string;
  expert: { id: string; name: string; source: ExpertSource; avatar?: string };
  handedOffAt: number;
}

export interface ExpertNoPlanDecision {
  confirmationId: string;
  decision: 'continue' | 'summon';
}

/** Parsed from the result of the planning tool; empty for other tools. */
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

/** A proposed team that needs the user's confirmation. */
export interface ExpertPlan {
  planId: string;
  candidateCount: number;
  members: { id: string; name: string; source: ExpertSource; summary?: string; avatar?: string }[];
  display?: ExpertPlanDisplay;
}

/** Asks the user how to continue when no team was found. */
export interface ExpertNoPlan {
  confirmationId: string;
  candidateCount: number;
  display?: ExpertPlanDisplay;
}
