import type { RoundCostPush } from '../account/billing.ts';
import type { PickedConnector } from '../connectors/connectors.ts';
import type { ExpertHandoff, ExpertToolOutcome } from '../skills/expert-plans.ts';
import type { ElementPayload } from './elements.ts';
import type { PermissionProfile } from './permission.ts';

export type DevuMode = 'devu' | 'code' | 'design';
export type Environment = '本地' | '云端';

export interface TimelineSegment {
  kind: 'thinking' | 'text';
  key: string;
  text: string;
}

/** One step of a turn, in chronological order. Tool details are stored outside the timeline. */
export type TurnTimelineEntry =
  | TimelineSegment
  | { kind: 'tool'; key: string; toolId: string }
  | { kind: 'todo'; key: string }
  | { kind: 'compact'; key: string; mark: CompactionMark };

export interface TodoItem {
  id: string;
  content: string;
  activeForm: string;
  status: 'pending' | 'in_progress' | 'completed';
}

export interface CompactStats {
  beforeTokens?: number;
  afterTokens?: number;
  savedPercent?: number;
  contextPercent?: number;
  memberName?: string;
  durationMs?: number;
  processor?: string;
}

/** A compaction of the agent's context. The statistics are set once it has completed. */
export interface CompactionMark extends CompactStats {
  id: string;
  at?: number;
  status: 'compressing' | 'completed' | 'failed';
}

export type FileError = 'risk-rejected' | 'download-failed' | 'link-expired' | 'sandbox-upgrade-required';
export type ToolStatus = 'running' | 'completed' | 'failed';

export interface FileBlock {
  type: 'file';
  name?: string;
  /** An absolute path for a local file, otherwise a URL. */
  url?: string;
  mimeType?: string;
  /** In bytes. */
  size?: number;
  fileId?: string;
  artifactId?: string;
  sourcePath?: string;
  sourceUrl?: string;
  memberName?: string;
  isError?: true;
  fileError?: FileError;
  errorMessage?: string;
}

export type ChatBlock =
  | { type: 'text'; text: string; isError?: true; trace?: 'error' | 'warning' | 'compact'; compactStats?: CompactStats }
  | { type: 'thinking'; text: string }
  | { type: 'timeline'; timeline: TurnTimelineEntry[] }
  | {
      type: 'tool_use';
      toolName: string;
      toolInput?: unknown;
      toolCallId?: string;
      /** Known for a call that this window has seen. For others, the time of the message has to do. */
      startedAt?: number;
      displayName?: string;
      toolStatus?: ToolStatus;
      isError?: true;
    }
  | (ExpertToolOutcome & {
      type: 'tool_result';
      toolName?: string;
      toolCallId?: string;
      toolOutput: string;
      toolStatus?: ToolStatus;
      isError?: true;
    })
  | { type: 'image'; url: string; mimeType?: string }
  | FileBlock
  | { type: 'todo_snapshot'; todos: TodoItem[] }
  | { type: 'skill'; name: string }
  | { type: 'web_element'; webElement: ElementPayload }
  | { type: 'category'; name: string; icon?: string }
  | { type: 'reference'; url: string; name?: string; toolName?: string };

export type BlockOf<T extends ChatBlock['type']> = Extract<ChatBlock, { type: T }>;

export interface ReferenceItem {
  url: string;
  title?: string;
  source?: string;
}

/** The expert that a turn ran under. */
export interface ExpertIdentity {
  name: string;
  type?: 'agent' | 'team';
  avatar?: string;
  badge?: string;
}

export type HandoffPhase = 'before' | 'after';

/** The message ids of a turn are its run key followed by ":user" or ":assistant". */
export interface ChatMessage {
  id: string;
  conversationId: string;
  role: 'user' | 'assistant';
  blocks: ChatBlock[];
  createdAt: number;
  seq?: number;
  syncInteractionId?: string;
  syncCompletedAt?: number;
  riskRejected?: true;
  /** How the turn stands if its answer isn't complete. "open": no end is known yet, so it may still be running. */
  outcome?: 'open' | 'error' | 'aborted';
  references?: ReferenceItem[];
  /** Built from a live run, not yet read back from history. */
  transient?: true;
  /** In a team timeline, the member who wrote the message. */
  memberName?: string;
  /** In a team timeline, marks a record of a member's tool activity. */
  memberTool?: true;
  /**
   * Set on a user message whose turn has not ended: when another device was last seen working on it. It is 0 if nobody
   * knows what became of a turn that the cloud agent had begun for this computer.
   */
  runningElsewhereAt?: number;
  /** Set on a user message whose turn is being stopped while this window has no run for it. */
  stopRequest?: { runId?: string; requestedAt: number };
  expertId?: string;
  expertType?: 'agent' | 'team';
  expertName?: string;
  expertIdentity?: ExpertIdentity;
  /** The answer was given without an expert. */
  expertNone?: true;
  expertHandoff?: ExpertHandoff;
  handoffPhase?: HandoffPhase;
  /** The part of the answer from before the handoff. */
  handoffPrevious?: ChatMessage;
}

export interface Conversation {
  id: string;
  title: string;
  preview?: string;
  createdAt: number;
  updatedAt: number;
  externalKey?: string;
  group?: Environment;
  workspaceId?: string;
  devuMode?: DevuMode;
  expertId?: string;
  expertType?: 'agent' | 'team';
  wasTeam?: true;
  lastExpertId?: string;
  teamName?: string;
  expertHandoff?: ExpertHandoff;
  permissionProfile?: PermissionProfile;
  model?: string;
  /** Begun by a scheduled task, whose runs have permissions of their own. */
  isScheduled?: true;
  /** The title is only the start of the last message, which changes with every turn. */
  isUntitled?: true;
  unread?: boolean;
  failed?: boolean;
}

export interface ChatAttachment {
  name: string;
  mimeType?: string;
  uri?: string;
  dataBase64?: string;
  fileId?: string;
  /** The user's own file, of which `uri` is a copy. */
  path?: string;
}

export interface ChatSendOptions {
  permissionProfile: PermissionProfile;
  /** A model name. Omit it or pass "auto" for the default. */
  model?: string;
  workspaceId?: string;
  projectDir?: string;
  expert?: string;
  attachments?: ChatAttachment[];
  /** The paths of the attached files, which the agent on this computer may read without asking. */
  attachedPaths?: string[];
  /** The connectors picked for this turn. Only the local agent uses them. */
  connectors?: PickedConnector[];
  /** Set by the core: the id of the turn for billing and moderation. */
  interactionId?: string;
}

/** The state of a turn that has not ended. "waiting" lasts as long as nothing can go on without the user. */
export type OpenTurnState = 'sending' | 'working' | 'waiting';

/** A turn that is being sent to the agent or is running. */
export interface OpenTurn {
  conversationId: string;
  runId: string;
  state: OpenTurnState;
  startedAt: number;
  /** The text as sent to the agent. */
  text: string;
  /** The user asked it in the window, and not on another device or through a schedule. */
  isAskedHere: boolean;
}

export interface ConversationListing {
  /** Newest first. */
  conversations: Conversation[];
  /** The environments whose lists are complete. Rows of any other environment may be missing. */
  readEnvironments: Environment[];
  /** What happened to conversations while there was no window. Listed only once. */
  missedMarks?: MissedMark[];
  /** The points of turns that were billed while there was no window. Listed only once. */
  missedCosts?: RoundCostPush[];
  /** The turns that ended while there was no window, oldest first. Listed only once. */
  missedTurns?: MissedTurn[];
}

/** Messages may have been queued behind it. */
export interface MissedTurn extends Omit<OpenTurn, 'state'> {
  hasFailed: boolean;
}

export interface MissedMark {
  conversationId: string;
  /** "read" if the user has read the conversation on another device. */
  mark: 'unread' | 'failed' | 'read';
  failure?: MissedFailure;
}

/** The agent need not store why a turn has failed, and the window wasn't there to remember it. */
export interface MissedFailure {
  runId: string;
  error?: string;
  errorCode?: string;
  at: number;
}

export interface HistoryView {
  /** Includes the messages of a team's members, which are otherwise left out. */
  teamTimeline?: boolean;
}

export interface HistoryPageRequest extends HistoryView {
  /** Null for the newest page. */
  cursor: string | null;
  limit: number;
}

export interface ChatHistoryPage {
  /** Oldest first. */
  messages: ChatMessage[];
  nextCursor: string | null;
  hasMore: boolean;
}

export interface DeleteConversationsResult {
  deletedIds: string[];
  failed: { id: string; error: string }[];
}

export interface ConversationChangedPush {
  /** Empty if the whole list changed. */
  conversationId: string;
  markUnread?: false;
  cron?: true;
}
