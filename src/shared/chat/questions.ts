import type { ExpertNoPlan, ExpertPlan } from '../skills/expert-plans.ts';

/** Prompts that pause a turn until the user responds. */

export interface ApprovalOption {
  label: string;
  description?: string;
}

export interface ApprovalRequest {
  id: string;
  conversationId: string;
  status: 'pending';
  createdAtMs: number;
  expiresAtMs: number;
  origin?: 'mobile-mirror';
  presentation: {
    kind: 'exec' | 'plugin';
    toolCallId?: string;
    title: string;
    commandText?: string;
    commandPreview?: string;
    callGoal?: string;
    toolName?: string;
    /** Identifies the tool and all of its arguments. Missing if they aren't known exactly. */
    callHash?: string;
    skillName?: string;
    options: ApprovalOption[];
  };
}

export interface AskUserOption {
  label: string;
  value?: string;
  description?: string;
}

export interface AskUserQuestion {
  question: string;
  header?: string;
  options: AskUserOption[];
  multiSelect: boolean;
  /** The team that the question is about. */
  expertPlan?: ExpertPlan;
  expertNoPlan?: ExpertNoPlan;
}

export interface AskUserPrompt {
  id: string;
  conversationId: string;
  status: 'pending';
  questions: AskUserQuestion[];
  createdAtMs: number;
  origin?: 'mobile-mirror';
}

export interface AskUserAnswer {
  question: string;
  selected_options: string[];
  custom_input?: string;
}
