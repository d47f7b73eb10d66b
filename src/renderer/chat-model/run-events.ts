import type { FileBlock, ReferenceItem, TimelineSegment } from '#shared/chat';
import type { ChatStreamEvent, EventOf } from '#shared/events';
import type { ChatRun, ChatRunTool, TerminalRunStatus } from './run.ts';

/**
 * Folds one stream event into the run of its conversation. Answers the very run it was given when the event doesn't
 * concern it: a late event of another run, and "approval", "ask-user", "hitl-resolved", "message" and
 * "permission-profile", which are more than the run's. A terminal event never makes up a run.
 */
export declare function applyRunEvent(
  run: ChatRun | undefined,
  event: ChatStreamEvent,
  now?: number,
): ChatRun | undefined;
/** The run for an event of a conversation that has none, as after a reload of the window. */
export declare function fallbackRun(event: ChatStreamEvent, now?: number): ChatRun;
export declare function upsertTool(tools: ChatRunTool[], event: EventOf<'tool'>, now?: number): ChatRunTool[];
/** Puts the question of a failed answer back. */
export declare function ensureAskUserToolRunning(
  tools: ChatRunTool[],
  promptId: string,
  startedAt: number,
  now?: number,
): ChatRunTool[];
export declare function pushTimelineSegment(
  timeline: TimelineSegment[] | undefined,
  kind: TimelineSegment['kind'],
  text: string,
  replace?: boolean,
  coalesce?: boolean,
): TimelineSegment[];
export declare function upsertReferences(existing: ReferenceItem[] | undefined, items: ReferenceItem[]): ReferenceItem[];
export declare function upsertFileBlocks(existing: FileBlock[], incoming: FileBlock[]): FileBlock[];
/** The run to keep when a terminal event meets a run that ended or is stopping; nothing when the event applies. */
export declare function keepTerminalRun(
  run: ChatRun,
  status: TerminalRunStatus,
  finalText: string,
  endedAt?: number,
  error?: string,
): ChatRun | undefined;
