/*
 * Gathers text events in one buffer per conversation and passes them on merged when the scheduled
 * callback runs. `push` sends text through `hold` into its buffer, while an event of another type
 * first empties the buffer of its own conversation, so that the consumer gets it after the text
 * that preceded it. All conversations share one scheduled flush, and `flushAll` delivers without
 * waiting for it.
 */
import type { ChatStreamEvent, EventOf } from '#shared/chat/events';

/** Schedules a callback and returns a function that cancels it. */
export type Scheduler = (callback: () => void) => () => void;

/** A hidden window gets no animation frames, so a timer flushes instead. */
const HIDDEN_FLUSH_MS = 250;

/** Runs the callback on the next animation frame, with a timer as fallback. */
export function createRafScheduler(): Scheduler {
  return (callback) => {
    if (typeof requestAnimationFrame !== 'function') {
      const timer = setTimeout(callback, 16);
      return () => clearTimeout(timer);
    }
    const cancel = () => {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
    };
    const run = () => {
      // Whichever of the frame and the timer comes first cancels the other, so the callback runs
      // once.
      cancel();
      callback();
    };
    const frame = requestAnimationFrame(run);
    const timer = setTimeout(run, HIDDEN_FLUSH_MS);
    return cancel;
  };
}

export interface StreamEventBatcher {
  push(event: ChatStreamEvent): void;
  /** Delivers all buffered events. */
  flushAll(): void;
}

type TextEvent = EventOf<'delta' | 'thinking'>;

/**
 * Text waiting to be delivered. With `replace` it stands for the whole text so far, otherwise it
 * is an addition. `coalesce` stays set once an event has set it, and the optional fields keep the
 * latest value received.
 */
interface TextPart {
  text: string;
  replace: boolean;
  coalesce: boolean;
  seq?: number;
  timestamp?: number;
  answerLength?: number;
}

interface Buffer {
  runId?: string;
  thinking: TextPart;
  delta: TextPart;
}

/**
 * Merges each conversation's text into one "thinking" and one "delta" event per frame. Any other event flushes its
 * conversation's text and is then delivered immediately.
 */
export function createStreamEventBatcher(
  consumer: (event: ChatStreamEvent) => void,
  schedule: Scheduler = createRafScheduler(),
): StreamEventBatcher {
  const buffers = new Map<string, Buffer>();
  // Set while a flush is scheduled.
  let cancelFlush: (() => void) | undefined;

  function push(event: ChatStreamEvent): void {
    if (event.type === 'delta' || event.type === 'thinking') {
      hold(event);
      // Further text joins the flush that is already scheduled instead of postponing it.
      cancelFlush ??= schedule(() => {
        // Cleared before delivery, so that text pushed by the consumer meanwhile can schedule a
        // new flush.
        cancelFlush = undefined;
        flushBuffers();
      });
      return;
    }
    flush(event.conversationId);
    // Text of other conversations still needs the scheduled flush, so it is cancelled only when no
    // buffer is left.
    if (buffers.size === 0) cancelScheduled();
    consumer(event);
  }

  function hold(event: TextEvent): void {
    let buffer = buffers.get(event.conversationId);
    // Text of two runs must not end up in one event, so the earlier run's text goes out first. A
    // missing id on either side doesn't count as a different run.
    if (buffer?.runId && event.runId && buffer.runId !== event.runId && isPending(buffer)) {
      flush(event.conversationId);
      buffer = undefined;
    }
    if (!buffer) {
      buffer = { thinking: emptyPart(), delta: emptyPart() };
      buffers.set(event.conversationId, buffer);
    }
    // An event without an id keeps the known one. If "一" comes without an id and "二" with `r`,
    // both go out as "一二" under `r`.
    if (event.runId) buffer.runId = event.runId;
    addText(buffer[event.type], event);
  }

  function flush(conversationId: string): void {
    const buffer = buffers.get(conversationId);
    if (!buffer) return;
    // Removed before the consumer is called, so that text it pushes meanwhile goes into a new
    // buffer instead of being lost with this one.
    buffers.delete(conversationId);
    const { thinking, delta } = buffer;
    const source = { conversationId, ...(buffer.runId && { runId: buffer.runId }) };
    if (hasText(thinking)) {
      // Reasoning is sent as `text` if it is whole and as `delta` if it is an addition. Answer
      // events use `text` for both and differ only in `replace`.
      const text = thinking.replace ? { text: thinking.text, replace: true } : { delta: thinking.text };
      consumer({ type: 'thinking', ...source, ...text, ...marks(thinking) });
    }
    if (hasText(delta)) {
      const text = { text: delta.text, ...(delta.replace && { replace: true }) };
      consumer({ type: 'delta', ...source, ...text, ...marks(delta) });
    }
  }

  function flushBuffers(): void {
    // A Map allows entries to be deleted while its keys are iterated, so no copy is needed.
    for (const conversationId of buffers.keys()) flush(conversationId);
  }

  function cancelScheduled(): void {
    cancelFlush?.();
    cancelFlush = undefined;
  }

  return {
    push,
    flushAll() {
      cancelScheduled();
      flushBuffers();
    },
  };
}

function emptyPart(): TextPart {
  return { text: '', replace: false, coalesce: false };
}

function addText(part: TextPart, event: TextEvent): void {
  // In a delta event `text` is the addition. In a thinking event `delta` is the addition and
  // `text` the full reasoning.
  const appended = event.type === 'delta' ? event.text : event.delta;
  // Drops what was buffered, but later chunks are still appended and `replace` stays set: "旧",
  // then "x" as a replacement, then "y" gives "xy" as a replacement.
  if (event.replace) {
    part.text = event.text ?? appended ?? '';
    part.replace = true;
  } else if (appended !== undefined) {
    part.text += appended;
  } else if (event.text !== undefined) {
    part.text = event.text;
    part.replace = true;
  }
  if (event.coalesce) part.coalesce = true;
  if (event.seq !== undefined) part.seq = event.seq;
  if (event.type === 'delta' && event.answerLength !== undefined) part.answerLength = event.answerLength;
  if (event.type === 'thinking' && event.timestamp !== undefined) part.timestamp = event.timestamp;
}

/**
 * An empty replacement counts as text, because it clears what was delivered before. Other empty
 * parts produce no event.
 */
function hasText(part: TextPart): boolean {
  return part.text !== '' || part.replace;
}

function isPending(buffer: Buffer): boolean {
  return hasText(buffer.thinking) || hasText(buffer.delta);
}

function marks(part: TextPart): Partial<Omit<TextPart, 'text' | 'replace'>> {
  return {
    ...(part.coalesce && { coalesce: true }),
    ...(part.seq !== undefined && { seq: part.seq }),
    ...(part.timestamp !== undefined && { timestamp: part.timestamp }),
    ...(part.answerLength !== undefined && { answerLength: part.answerLength }),
  };
}
