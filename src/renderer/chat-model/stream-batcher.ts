import type { ChatStreamEvent } from '#shared/events';

/** Arranges one call and answers what cancels it. */
export type Scheduler = (callback: () => void) => () => void;

export interface StreamEventBatcher {
  push(event: ChatStreamEvent): void;
  flushAll(): void;
}

/** One call for each display frame; a hidden window gets no frames, so a timer stands in for them. */
export declare function createRafScheduler(): Scheduler;
/** Merges the text of each conversation to one "thinking" and one "delta" event a frame. */
export declare function createStreamEventBatcher(
  consumer: (event: ChatStreamEvent) => void,
  scheduler?: Scheduler,
): StreamEventBatcher;
