/*
 * Checks how streamed text is merged, ordered and delivered. The first tests use a frame that they
 * trigger by hand: `setUp` gives the batcher a scheduler that only stores its callback, and
 * records what reaches the consumer. The last test runs the real scheduler on fake timers, with
 * `requestAnimationFrame` missing or never calling back.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { ChatStreamEvent } from '#shared/chat/events';
import { createRafScheduler, createStreamEventBatcher } from './stream-batcher.ts';

/**
 * Only one callback is stored, which is enough because the batcher keeps at most one flush
 * scheduled. Cancelling empties `frame`, which is what `isScheduled` looks at.
 */
function setUp() {
  const received: ChatStreamEvent[] = [];
  let frame: (() => void) | undefined;
  const batcher = createStreamEventBatcher(
    (event) => received.push(event),
    (callback) => {
      frame = callback;
      return () => (frame = undefined);
    },
  );
  return {
    received,
    push: (...events: ChatStreamEvent[]) => events.forEach(batcher.push),
    nextFrame: () => {
      const callback = frame;
      frame = undefined;
      callback?.();
      // Empties the record, so that each call returns only what arrived since it was last emptied.
      return received.splice(0);
    },
    isScheduled: () => frame !== undefined,
  };
}

/**
 * `fields` comes last, so a test can override the conversation or run id, even with undefined.
 */
const delta = (text: string, fields = {}) =>
  ({ type: 'delta', conversationId: 'a', runId: 'r', text, ...fields }) as const;
const thinking = (fields: object) => ({ type: 'thinking', conversationId: 'a', runId: 'r', ...fields }) as const;

test.each<[string, ChatStreamEvent[], ChatStreamEvent[]]>([
  ['chunks are merged', [delta('甲'), delta('乙', { seq: 2 }), delta('丙')], [delta('甲乙丙', { seq: 2 })]],
  [
    'later chunks are appended to a replacement',
    [delta('旧'), delta('x', { replace: true }), delta('y')],
    [delta('xy', { replace: true })],
  ],
  ['an empty replacement clears the answer', [delta('', { replace: true })], [delta('', { replace: true })]],
  ['empty events are dropped', [delta(''), thinking({})], []],
  [
    'reasoning comes before the answer',
    [delta('答'), thinking({ delta: '想' }), thinking({ delta: '想', timestamp: 5 })],
    [thinking({ delta: '想想', timestamp: 5 }), delta('答')],
  ],
  [
    'full reasoning text replaces earlier chunks',
    [thinking({ delta: '想' }), thinking({ text: '全部' })],
    [thinking({ text: '全部', replace: true })],
  ],
  ['two runs are not merged', [delta('一', { runId: 'r0' }), delta('二')], [delta('一', { runId: 'r0' }), delta('二')]],
  [
    'text without a run id is merged with the next chunk',
    [delta('一', { runId: undefined }), delta('二')],
    [delta('一二')],
  ],
])('%s', (_, pushed, expected) => {
  const { push, nextFrame } = setUp();
  push(...pushed);
  expect(nextFrame()).toEqual(expected);
});

test('other events are delivered immediately, after the buffered text of their conversation', () => {
  const { push, received, nextFrame, isScheduled } = setUp();
  const done = { type: 'done', conversationId: 'a' } as const;
  const other = delta('别处', { conversationId: 'b' });
  push(delta('一'), other, done);
  // The text of conversation b stays buffered, because `done` flushes only its own conversation.
  expect(received.splice(0)).toEqual([delta('一'), done]);
  expect(nextFrame()).toEqual([other]);
  push(delta('二'), done);
  // Nothing is buffered after the second `done`, so the frame is cancelled.
  expect(isScheduled()).toBe(false);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ['a page without requestAnimationFrame', undefined, 16],
  ['a hidden window that gets no frames', () => 1, 250],
])('text is still delivered in %s', (_, requestFrame, delay) => {
  vi.useFakeTimers();
  vi.stubGlobal('requestAnimationFrame', requestFrame);
  vi.stubGlobal('cancelAnimationFrame', () => {});
  const flush = vi.fn();
  const schedule = createRafScheduler();
  schedule(flush);
  // This second callback is cancelled at once, so a single call at the end shows that cancelling
  // works and that the first callback doesn't run twice.
  schedule(flush)();
  vi.advanceTimersByTime(delay - 1);
  expect(flush).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  expect(flush).toHaveBeenCalledOnce();
});
