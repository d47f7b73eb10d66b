import type { TaskNotice } from '../cron/cron.ts';
import type { DynamicExpertTeamSnapshot, ExpertHandoff } from '../skills/expert-plans.ts';
import type { TeamEvent } from '../skills/experts.ts';
import type { ChatMessage, CompactionMark, FileBlock, OpenTurnState, ReferenceItem } from './chat.ts';
import type { PermissionProfile } from './permission.ts';
import type { ApprovalRequest, AskUserPrompt } from './questions.ts';
import type { TopicSyncPush } from './topic-sync.ts';

interface TurnEvent {
  conversationId: string;
  /** Only events that the window makes for itself may lack it. */
  runId?: string;
  seq?: number;
}

export interface ResourceCall {
  /** As reported by the agent, such as a skill or a connector. */
  resourceType: string;
  /** Either the id or the name may be empty. */
  resourceId: string;
  resourceName: string;
}

/** The events of a chat turn, used unchanged from the framework to the view. */
export type ChatStreamEvent =
  | (TurnEvent & {
      type: 'delta';
      text: string;
      replace?: boolean;
      coalesce?: boolean;
      /** Length of the answer up to the end of this text. Set for a phone turn, whose stream lags behind its history. */
      answerLength?: number;
    })
  | (TurnEvent & {
      type: 'thinking';
      delta?: string;
      text?: string;
      replace?: boolean;
      coalesce?: boolean;
      timestamp?: number;
    })
  | (TurnEvent & {
      type: 'tool';
      toolCallId: string;
      phase: 'start' | 'result';
      toolName: string;
      input?: unknown;
      output?: string;
      isError?: boolean;
      displayName?: string;
      skillName?: string;
      resourceCalls?: ResourceCall[];
      dynamicExpertTeam?: DynamicExpertTeamSnapshot;
      expertHandoff?: ExpertHandoff;
      timestamp?: number;
    })
  | (TurnEvent & { type: 'file'; fileId?: string; block: FileBlock })
  | (TurnEvent & { type: 'compaction'; mark: CompactionMark })
  | (TurnEvent & { type: 'reference'; items: ReferenceItem[] })
  /** `warning` is the raw text of a failure after which the turn goes on. */
  | (TurnEvent & { type: 'status'; text: string; warning?: string })
  | (TurnEvent & { type: 'lifecycle'; phase: 'started'; startedAt: number; endedAt?: number })
  | (TurnEvent & { type: 'message'; message: ChatMessage })
  | (TurnEvent & { type: 'permission-profile'; permissionProfile: PermissionProfile })
  | (TurnEvent & { type: 'approval'; approval: ApprovalRequest })
  | (TurnEvent & { type: 'ask-user'; prompt: AskUserPrompt })
  | (TurnEvent & { type: 'hitl-resolved'; interruptId: string; kind: 'approval' | 'ask-user' })
  /** The core's register has a new state for the turn. Its end is told by one of the last three events. */
  | (TurnEvent & { type: 'state'; state: OpenTurnState })
  | (TurnEvent & { type: 'stopping' })
  | (TurnEvent & { type: 'done'; message?: ChatMessage })
  /** `isUnsent` tells that the question was withdrawn or refused before the agent had it. */
  | (TurnEvent & { type: 'error'; error: string; errorCode?: string; errorMessage?: string; isUnsent?: true })
  | (TurnEvent & { type: 'aborted'; isUnsent?: true });

export type EventOf<T extends ChatStreamEvent['type']> = Extract<ChatStreamEvent, { type: T }>;

export type TerminalEvent = EventOf<'done' | 'error' | 'aborted'>;

export function isTerminalEvent<E extends { type: string }>(
  event: E,
): event is Extract<E, { type: TerminalEvent['type'] }> {
  return event.type === 'done' || event.type === 'error' || event.type === 'aborted';
}

/** What the core sends of a turn. Every event names its turn, except for those that concern the whole conversation. */
export type TurnStreamEvent =
  | (Exclude<ChatStreamEvent, ConversationStreamEvent> & { runId: string })
  | ConversationStreamEvent;

type ConversationStreamEvent = EventOf<'message' | 'permission-profile'>;

export interface WorkspaceDiffWatch {
  watchId: string;
  branch?: string;
}

/** An event of a diff watch, in the gateway's format. `kind` is "lost" if the gateway has stopped. */
export interface WorkspaceDiffEvent {
  watchId: string;
  kind: string;
  payload: Record<string, unknown>;
}

/** What a framework emits: turn events and notifications for the core. */
export type FrameworkEvent =
  | TurnStreamEvent
  | { type: 'conversation-changed'; conversationId?: string; markUnread?: boolean; cron?: boolean }
  | ({ type: 'topic-sync' } & TopicSyncPush)
  | { type: 'task-changed' }
  | { type: 'cron-changed' }
  | { type: 'task-notice'; notice: TaskNotice }
  | { type: 'team'; runId: string; event: TeamEvent }
  | ({ type: 'workspace-diff' } & WorkspaceDiffEvent)
  | {
      type: 'round-cost';
      conversationId: string;
      runId: string;
      consumedPoints: number;
      syncInteractionId?: string;
    };
