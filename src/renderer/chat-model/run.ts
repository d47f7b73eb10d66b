import type { ChatMessage, FileBlock, ReferenceItem, TimelineSegment, TodoItem } from '#shared/chat';
import type { ResourceCall } from '#shared/events';
import type { ApprovalRequest, AskUserPrompt } from '#shared/questions';

export type RunStatus = 'submitting' | 'running' | 'stopping' | 'completed' | 'aborted' | 'error';
export type TerminalRunStatus = Extract<RunStatus, 'completed' | 'aborted' | 'error'>;

export interface ChatRunTool {
  id: string;
  name: string;
  status: 'running' | 'completed' | 'failed';
  startedAt: number;
  updatedAt: number;
  displayName?: string;
  skillName?: string;
  resourceCalls?: ResourceCall[];
  input?: unknown;
  output?: unknown;
  isError?: boolean;
}

/** A question card stays on the run while its answer is on the way. */
export type RunAskUser = Omit<AskUserPrompt, 'status'> & { status: 'pending' | 'submitting' };

/** The turn in progress of a conversation, or its last one. Never changed in place. */
export interface ChatRun {
  conversationId: string;
  /** Missing until the core has taken the turn. */
  runId?: string;
  userMessageId: string;
  userText: string;
  status: RunStatus;
  startedAt: number;
  endedAt?: number;
  lastEventAt?: number;
  thinking: string;
  output: string;
  tools: ChatRunTool[];
  todos?: TodoItem[];
  files: FileBlock[];
  /** Reasoning and answer text in the order they came. */
  timeline?: TimelineSegment[];
  references?: ReferenceItem[];
  /** What the agent says it is doing, until it goes on. */
  statusText?: string;
  /** The one to answer first at the head. */
  approvals?: ApprovalRequest[];
  /** Always the head of `approvals`. */
  approval?: ApprovalRequest;
  askUser?: RunAskUser;
  /** An answered approval or question is resuming the run. */
  hitlResuming?: boolean;
  error?: string;
  errorCode?: string;
  errorMessage?: string;
  userStopped?: true;
  riskRejected?: true;
}

export declare function isRunActive(run: ChatRun | undefined): run is ChatRun;
export declare function pendingApprovals(run: ChatRun | undefined): ApprovalRequest[];
/** Waits for an approval or an answer, or goes on after one. */
export declare function runWaitsForUser(run: ChatRun): boolean;
/** The answer of a run as a message of the list; nothing when the run has nothing to show. */
export declare function assistantMessageFromRun(run: ChatRun): ChatMessage | undefined;
