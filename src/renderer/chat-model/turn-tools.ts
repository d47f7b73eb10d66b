import type { ChatRun, ChatRunTool } from './run.ts';
import type { ChatTurn } from './turns.ts';

export type TurnTimelineEntry =
  | { kind: 'thinking' | 'text'; key: string; text: string }
  | { kind: 'tool'; key: string; toolId: string }
  | { kind: 'todo'; key: string };

export declare function turnTools(turn: ChatTurn): ChatRunTool[];
/** The question tool shows how far the user's answer is, not what was recorded. */
export declare function presentTurnTools(
  tools: readonly ChatRunTool[],
  run: ChatRun | undefined,
  now?: number,
): ChatRunTool[];
export declare function buildTurnTimeline(turn: ChatTurn): TurnTimelineEntry[] | undefined;
export declare function isAskUserToolName(name: string): boolean;
