import type { FileBlock } from '../chat/chat.ts';

/** Predefined agent roles, either single experts or teams. */

export type ExpertType = 'agent' | 'team';

/** `avatar` can be displayed directly; `avatarPath` is a file that must be loaded first. */
export interface ExpertAvatar {
  avatar?: string;
  avatarPath?: string;
}

export interface ExpertMember extends ExpertAvatar {
  id: string;
  name: string;
  description: string;
  role: 'lead' | 'member';
}

export type TeamRosterMember = Omit<ExpertMember, keyof ExpertAvatar>;

export interface ExpertRecord extends ExpertAvatar {
  id: string;
  type: ExpertType;
  displayName: string;
  profession: string;
  description: string;
  categoryId?: string;
  tags: string[];
  /** Suggested first prompts. */
  quickPrompts: string[];
  available: boolean;
  unavailableReason?: string;
  /** Installed, downloaded to the agent's cache, or offered by the repository. */
  source: 'local' | 'cache' | 'repo';
  /** Only for teams. */
  members?: ExpertMember[];
}

export interface ExpertInstallResult {
  expertId?: string;
  type?: ExpertType;
  warnings: string[];
}

export interface ExpertLoadResult extends ExpertInstallResult {
  teamName?: string;
  applied: boolean;
  /** The change takes effect later. */
  pending: boolean;
  /** Empty if the conversation had no expert. */
  previousExpertId: string;
}

export type ExpertUnloadResult = Pick<ExpertLoadResult, 'type' | 'applied' | 'previousExpertId'>;

export type TeamMemberStatus = 'busy' | 'done' | 'error' | 'paused' | 'offline' | 'idle';

export interface TeamTask {
  taskId: string;
  title: string;
  /** As reported by the agent. */
  status: string;
  assigneeId?: string;
  content?: string;
}

/** The current state of a team. */
export interface TeamSnapshot {
  teamId: string | null;
  members: { memberId: string; name: string; role: 'lead' | 'human' | 'member'; status: TeamMemberStatus }[];
  tasks: TeamTask[];
}

interface TeamEventBase {
  conversationId: string;
  timestamp: number;
}

interface MemberRef {
  memberId?: string;
  memberName?: string;
}

interface MemberToolCall {
  runId: string;
  toolCallId: string;
  toolName: string;
  phase: 'start' | 'result';
  isError?: boolean;
  resourceCalls: { resourceType: string; resourceId: string; resourceName: string }[];
}

export type TeamEvent =
  | (TeamEventBase & { kind: 'round-complete'; action: 'completed'; summary: string })
  | (TeamEventBase & MemberRef & { kind: 'member-status'; action: string; status: TeamMemberStatus })
  | (TeamEventBase & MemberRef & { kind: 'task'; action: string; summary: string; task: TeamTask })
  | (TeamEventBase & {
      kind: 'message';
      action: string;
      fromMemberId?: string;
      toMemberId?: string;
      summary: string;
      detail?: string;
    })
  | (TeamEventBase & MemberRef & { kind: 'human-prompt'; action: 'human_prompt'; prompt: string })
  | (TeamEventBase & Required<MemberRef> & { kind: 'member-file'; blocks: FileBlock[] })
  | (TeamEventBase & Required<MemberRef> & MemberToolCall & { kind: 'member-tool' });
