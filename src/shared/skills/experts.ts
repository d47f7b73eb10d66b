import type { FileBlock } from '../chat/chat.ts';

/** Ready-made roles of the agent, alone or as a team. */

export type ExpertType = 'agent' | 'team';

/** A picture that can be shown directly, or else the path of one that has to be read first. */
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

export interface ExpertRecord extends ExpertAvatar {
  id: string;
  type: ExpertType;
  displayName: string;
  profession: string;
  description: string;
  categoryId?: string;
  tags: string[];
  /** What the user might ask first. */
  quickPrompts: string[];
  available: boolean;
  unavailableReason?: string;
  /** Installed, or offered by the repository. */
  source: 'local' | 'repo';
  /** Of a team. */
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
  /** It takes effect later. */
  pending: boolean;
  /** Empty when the conversation had none. */
  previousExpertId: string;
}

export type ExpertUnloadResult = Pick<ExpertLoadResult, 'type' | 'applied' | 'previousExpertId'>;

export type TeamMemberStatus = 'busy' | 'done' | 'error' | 'paused' | 'offline' | 'idle';

export interface TeamTask {
  taskId: string;
  title: string;
  /** In the agent's own words. */
  status: string;
  assigneeId?: string;
  content?: string;
}

/** How a team stands now. */
export interface TeamSnapshot {
  teamId: string | null;
  members: { memberId: string; name: string; role: 'lead' | 'human' | 'member'; status: TeamMemberStatus }[];
  tasks: TeamTask[];
}

interface TeamNews {
  conversationId: string;
  timestamp: number;
}

interface OfMember {
  memberId?: string;
  memberName?: string;
}

/** What happens in a team, one thing at a time. */
export type TeamEvent =
  | (TeamNews & { kind: 'round-complete'; action: 'completed'; summary: string })
  | (TeamNews & OfMember & { kind: 'member-status'; action: string; status: TeamMemberStatus })
  | (TeamNews & OfMember & { kind: 'task'; action: string; summary: string; task: TeamTask })
  | (TeamNews & {
      kind: 'message';
      action: string;
      fromMemberId?: string;
      toMemberId?: string;
      summary: string;
      detail?: string;
    })
  | (TeamNews & OfMember & { kind: 'human-prompt'; action: 'human_prompt'; prompt: string })
  | (TeamNews & Required<OfMember> & { kind: 'member-file'; blocks: FileBlock[] });
