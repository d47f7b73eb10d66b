import { isCallOf } from '#shared/chat/call-ids';
import type {
  ChatBlock,
  ChatMessage,
  ExpertIdentity,
  FileBlock,
  OpenTurnState,
  ReferenceItem,
  TodoItem,
  TurnTimelineEntry,
} from '#shared/chat/chat';
import type { ResourceCall } from '#shared/chat/events';
import { stampHandoffMessage } from '#shared/chat/handoff-stamp';
import { dropRetriedSuffix, friendlyModelWarning } from '#shared/chat/model-errors';
import type { ApprovalRequest, AskUserPrompt } from '#shared/chat/questions';
import type { DynamicExpertTeamSnapshot, ExpertHandoff } from '#shared/skills/expert-plans';
import { assistantMessageIdForRunId } from './message-ids.ts';
import { isNonBlank, WARNING_SIGN } from './messages.ts';

export type RunStatus = 'submitting' | 'running' | 'waiting' | 'stopping' | 'completed' | 'aborted' | 'error';
/** What the window calls the states of the core. */
export const STATUS_OF_OPEN_TURN = {
  sending: 'submitting',
  working: 'running',
  waiting: 'waiting',
} as const satisfies Record<OpenTurnState, RunStatus>;
/** A turn is "silent" if another device has worked on it, but has sent nothing for a while. */
export type TurnStatus = RunStatus | 'silent';
export type TerminalRunStatus = Extract<RunStatus, 'completed' | 'aborted' | 'error'>;
export type ActiveRun = ChatRun & { status: Exclude<RunStatus, TerminalRunStatus> };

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
  output?: string;
  dynamicExpertTeam?: DynamicExpertTeamSnapshot;
  expertHandoff?: ExpertHandoff;
  isError?: boolean;
}

/** The prompt stays on the run while its answer is being submitted. */
export type RunAskUser = Omit<AskUserPrompt, 'status'> & { status: 'pending' | 'submitting' };

/** A conversation's active or most recent turn. Immutable. */
export interface ChatRun {
  conversationId: string;
  /** Undefined until the core accepts the turn. */
  runId?: string;
  userMessageId: string;
  userText: string;
  /** The user asked it in this window or an earlier one, and not on another device or through a schedule. */
  isAskedHere?: boolean;
  status: RunStatus;
  startedAt: number;
  endedAt?: number;
  lastEventAt?: number;
  thinking: string;
  output: string;
  tools: ChatRunTool[];
  files: FileBlock[];
  /** Reasoning, tool calls and answer text in arrival order. */
  timeline?: TurnTimelineEntry[];
  /** The latest to-do list of the turn. */
  todos?: TodoItem[];
  /** The content as it was when the current model call began, so that a retried call can replace its own text. */
  genBaseline?: Pick<ChatRun, 'output' | 'thinking' | 'timeline' | 'bubbleThinking'>;
  /** Reasoning by answer bubble. The open bubble is `lastBubbleSeq` + 1, or 0. */
  bubbleThinking?: Record<number, string>;
  /** The number of the last closed bubble. */
  lastBubbleSeq?: number;
  references?: ReferenceItem[];
  /** The agent's latest status message. Cleared when it continues. */
  statusText?: string;
  /** Pending approvals, in the order they are to be answered. */
  approvals?: ApprovalRequest[];
  askUser?: RunAskUser;
  /** Set while the run resumes after a question about an expert plan. */
  resumingExpertPlanId?: string;
  resumingExpertNoPlanId?: string;
  /** Raw texts of errors that the turn recovered from, oldest first. */
  warnings?: string[];
  error?: string;
  errorCode?: string;
  errorMessage?: string;
  userStopped?: true;
  /** Another device follows the answer, so that it isn't news here. */
  isReadElsewhere?: true;
  /** The run started before this window opened, so its beginning is only in history. */
  joinedMidway?: true;
  /** Length of the answer in the history from which the run was last rebuilt. */
  historyLength?: number;
  riskRejected?: true;
  /** The expert that was bound when the turn was sent. */
  expertIdentity?: ExpertIdentity;
  /** The turn was sent without an expert. */
  expertNone?: true;
  expertHandoff?: ExpertHandoff;
  /** The answer up to the handoff. The run's own content is what followed. */
  handoffPrevious?: ChatMessage;
  /** The turn's id in cloud sync. Its synced messages use it as their run key. */
  syncInteractionId?: string;
  /** Set once the message list holds the run's final answer, which is then shown instead of the run. */
  settledRunId?: string;
}

type RunInit = Pick<ChatRun, 'conversationId' | 'userMessageId' | 'userText' | 'status' | 'startedAt'>;

export const EMPTY_BASELINE = { output: '', thinking: '' };

/** Creates a run without content. */
export function newRun(init: RunInit & Partial<ChatRun>): ChatRun {
  return { ...init, thinking: '', output: '', tools: [], files: [], genBaseline: EMPTY_BASELINE };
}

const HAS_ENDED: Record<RunStatus, boolean> = {
  submitting: false,
  running: false,
  waiting: false,
  stopping: false,
  completed: true,
  aborted: true,
  error: true,
};

export function isRunActive(run: ChatRun | undefined): run is ActiveRun {
  return run !== undefined && !HAS_ENDED[run.status];
}

/**
 * Whether a queued message is sent when the run ends. One that was on hold when someone else's turn began stays on hold,
 * and one that was queued behind such a turn goes out even if the turn fails.
 */
export function sendsNext(
  run: Pick<ChatRun, 'isAskedHere' | 'startedAt'>,
  queuedAt: number,
  status: TerminalRunStatus = 'completed',
): boolean {
  return run.isAskedHere ? status === 'completed' : status !== 'aborted' && queuedAt >= run.startedAt;
}

export function pendingApprovals(run: ChatRun | undefined): ApprovalRequest[] {
  return run?.approvals ?? [];
}

/** Whether the run is waiting for an approval or answer. */
export function hasPendingHitlConfirmation(run: ChatRun | undefined): boolean {
  return pendingApprovals(run).length > 0 || run?.askUser !== undefined;
}

/** Whether nothing goes on in the turn without the user, or one of its cards is open. */
export function runWaitsForUser(run: ChatRun): boolean {
  return hasPendingHitlConfirmation(run) || run.status === 'waiting';
}

/** Whether the run has nothing to show but its warnings. */
export function runEndedWithoutOutput(run: ChatRun): boolean {
  return !assistantMessageFromRun({ ...run, warnings: undefined });
}

/** Ends the run, clearing its questions and approvals and settling its running tools. */
export function endedRun(run: ChatRun, status: TerminalRunStatus): ChatRun {
  return {
    ...run,
    status,
    tools: run.tools.map((tool) => (tool.status === 'running' ? cutOffTool(tool, status) : tool)),
    approvals: undefined,
    askUser: undefined,
    resumingExpertPlanId: undefined,
    resumingExpertNoPlanId: undefined,
    statusText: undefined,
  };
}

function cutOffTool(tool: ChatRunTool, status: TerminalRunStatus): ChatRunTool {
  return status === 'completed' ? { ...tool, status } : { ...tool, status: 'failed', isError: true };
}

/** Converts a run to an assistant message. Returns undefined if it has no content. */
export function assistantMessageFromRun(run: ChatRun, now = Date.now()): ChatMessage | undefined {
  const blocks: ChatBlock[] = [];
  if (run.timeline?.length) blocks.push({ type: 'timeline', timeline: run.timeline });
  const openBubble = run.bubbleThinking?.[(run.lastBubbleSeq ?? -1) + 1];
  const thoughts = [run.thinking, openBubble].filter(isNonBlank).map((text) => text.trim());
  if (thoughts.length > 0) blocks.push({ type: 'thinking', text: thoughts.join('\n\n') });
  for (const tool of run.tools) blocks.push(...toolBlocks(tool, run.status));
  if (run.todos?.length) blocks.push({ type: 'todo_snapshot', todos: run.todos });
  if (isNonBlank(run.output)) blocks.push({ type: 'text', text: run.output });
  blocks.push(...run.files.filter((file) => file.url || file.name));
  if (blocks.length === 0 && run.status === 'error' && isNonBlank(run.error)) {
    const text = run.riskRejected ? run.error.trim() : `${WARNING_SIGN} ${run.error}`;
    blocks.push({ type: 'text', trace: 'error', text });
  }
  const warning = run.status === 'error' && isNonBlank(run.error) ? undefined : run.warnings?.at(-1);
  if (warning !== undefined) {
    const text = `${WARNING_SIGN} 本轮曾发生异常（已自动恢复）：${dropRetriedSuffix(friendlyModelWarning(warning))}`;
    blocks.push({ type: 'text', trace: 'warning', text });
  }
  const { syncInteractionId, expertIdentity, expertNone, expertHandoff, handoffPrevious } = run;
  if (blocks.length === 0 && !handoffPrevious) return undefined;
  const message: ChatMessage = {
    id: run.runId ? assistantMessageIdForRunId(run.runId) : `local-assistant-${run.startedAt}`,
    conversationId: run.conversationId,
    role: 'assistant',
    blocks,
    createdAt: run.endedAt ?? now,
    transient: true,
    ...(run.references?.length && { references: run.references }),
    ...(run.riskRejected && { riskRejected: true }),
    ...(syncInteractionId && { syncInteractionId }),
    ...(expertIdentity && { expertIdentity }),
    ...(expertNone && { expertNone }),
    ...(handoffPrevious && { handoffPrevious }),
  };
  return expertHandoff ? stampHandoffMessage(message, expertHandoff, 'after') : message;
}

/** A call that is still running counts as failed unless the run completed. */
function toolBlocks(tool: ChatRunTool, runStatus: RunStatus): ChatBlock[] {
  const isCutOff = tool.status === 'running' && runStatus !== 'completed';
  const toolStatus = tool.status !== 'running' ? tool.status : isCutOff ? 'failed' : 'completed';
  const common = {
    toolName: tool.name,
    toolCallId: tool.id,
    toolStatus,
    ...((tool.isError ?? isCutOff) && { isError: true as const }),
  };
  const blocks: ChatBlock[] = [
    {
      type: 'tool_use',
      ...common,
      startedAt: tool.startedAt,
      ...(tool.input !== undefined && { toolInput: tool.input }),
      ...(tool.displayName && { displayName: tool.displayName }),
    },
  ];
  const { output, dynamicExpertTeam, expertHandoff } = tool;
  if (output === undefined) return blocks;
  const outcome = { ...(dynamicExpertTeam && { dynamicExpertTeam }), ...(expertHandoff && { expertHandoff }) };
  blocks.push({ type: 'tool_result', ...common, toolOutput: output, ...outcome });
  return blocks;
}

/** Whether the call cannot go on until the user approves it or answers a question. */
export function waitsForUser({ id, name, status }: ChatRunTool, run: ChatRun | undefined): boolean {
  if (status !== 'running') return false;
  if (run?.askUser?.status === 'pending') return true;
  return pendingApprovals(run).some(({ presentation: { toolCallId, toolName } }) =>
    toolCallId ? isCallOf(id, toolCallId) : toolName === name,
  );
}
