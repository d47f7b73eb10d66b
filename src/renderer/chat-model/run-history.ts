import type { ChatMessage } from '#shared/chat';
import type { ChatRun } from './run.ts';

/** A run whose latest event is younger than this is left alone. */
export const RUN_STREAM_FRESH_MS = 15_000;

/** Ends a silent run whose answer or failure stands in stored history; else answers the very run it was given. */
export declare function reconcileRunWithHistory<R extends ChatRun | undefined>(
  run: R,
  messages: readonly ChatMessage[],
  options?: { allowFinalize?: boolean; backfillOutput?: boolean },
  now?: number,
): R | ChatRun;
export declare function finalizeRunFromHistory(run: ChatRun, message: ChatMessage, backfill?: boolean): ChatRun;
export declare function failRunFromHistory(run: ChatRun, message: ChatMessage): ChatRun;
