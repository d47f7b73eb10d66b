import { afterEach, expect, test, vi } from 'vitest';
import type { ChatStreamEvent } from '#shared/chat/events';
import { createRafScheduler, createStreamEventBatcher } from './stream-batcher.ts';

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
      return received.splice(0);
    },
    isScheduled: () => frame !== undefined,
  };
}

const delta = (text: string, fields = {}) =>
  ({ type: 'delta', conversationId: 'a', runId: 'r', text, ...fields }) as const;
const thinking = (fields: object) => ({ type: 'thinking', conversationId: 'a', runId: 'r', ...fields }) as const;

test.each<[string, ChatStreamEvent[], ChatStreamEvent[]]>([
  ['pieces become one', [delta('甲'), delta('乙', { seq: 2 }), delta('丙')], [delta('甲乙丙', { seq: 2 })]],
  [
    'a replacement takes what follows it',
    [delta('旧'), delta('x', { replace: true }), delta('y')],
    [delta('xy', { replace: true })],
  ],
  ['an empty replacement clears the answer', [delta('', { replace: true })], [delta('', { replace: true })]],
  ['nothing stays nothing', [delta(''), thinking({})], []],
  [
    'reasoning comes before the answer',
    [delta('答'), thinking({ delta: '想' }), thinking({ delta: '想', timestamp: 5 })],
    [thinking({ delta: '想想', timestamp: 5 }), delta('答')],
  ],
  [
    'whole reasoning replaces',
    [thinking({ delta: '想' }), thinking({ text: '全部' })],
    [thinking({ text: '全部', replace: true })],
  ],
  ['two runs stay apart', [delta('一', { runId: 'r0' }), delta('二')], [delta('一', { runId: 'r0' }), delta('二')]],
  ['text without a run joins the next', [delta('一', { runId: undefined }), delta('二')], [delta('一二')]],
])('%s', (_, pushed, expected) => {
  const { push, nextFrame } = setUp();
  push(...pushed);
  expect(nextFrame()).toEqual(expected);
});

test('other events pass at once, behind the text of their own conversation', () => {
  const { push, received, nextFrame, isScheduled } = setUp();
  const done = { type: 'done', conversationId: 'a' } as const;
  const other = delta('别处', { conversationId: 'b' });
  push(delta('一'), other, done);
  expect(received.splice(0)).toEqual([delta('一'), done]);
  expect(nextFrame()).toEqual([other]);
  push(delta('二'), done);
  expect(isScheduled()).toBe(false);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ['a page without display frames', undefined, 16],
  ['a hidden window, which gets none', () => 1, 250],
])('text still comes through in %s', (_, requestFrame, delay) => {
  vi.useFakeTimers();
  vi.stubGlobal('requestAnimationFrame', requestFrame);
  vi.stubGlobal('cancelAnimationFrame', () => {});
  const flush = vi.fn();
  const schedule = createRafScheduler();
  schedule(flush);
  schedule(flush)();
  vi.advanceTimersByTime(delay - 1);
  expect(flush).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1000);
  expect(flush).toHaveBeenCalledOnce();
});
