import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ChatMessage } from '#shared/chat';
import { textFromMessage } from '../chat-model/messages.ts';
import type { ChatRun } from '../chat-model/run.ts';
import { turnWork } from '../chat-model/turn-tools.ts';
import { groupConversationTurns, liveRunForTurn, turnAnswer } from '../chat-model/turns.ts';
import { RUN_SILENCE_RECOVERY_MS } from './runs.ts';
import { openTask, openWindow } from './testing/open-window.ts';

beforeEach(() => void vi.useFakeTimers({ now: 1_800_000_000_000 }));
afterEach(() => void vi.useRealTimers());

const FRAME_MS = 20;

/** What the chat shows: each question with the answer and the tools below it. */
function shownTurns(messages: ChatMessage[] = [], run: ChatRun | undefined) {
  const turns = groupConversationTurns(messages);
  return turns.map((turn, index) => {
    const live = liveRunForTurn(turn, run, index === turns.length - 1);
    return {
      id: turn.id,
      question: turn.user && textFromMessage(turn.user),
      answer: live ? live.output : turnAnswer(turn),
      tools: turnWork(turn, live).tools.map(({ name, output, status }) => ({ name, output, status })),
    };
  });
}

describe('a turn', () => {
  it('shows everything from the submitted question to the end, also what came before the core answered', async () => {
    const { core, state, id } = await openTask();
    core.onSend = (turn) => void turn.tell({ type: 'delta', text: '我先看看。' });
    const sending = state().sendMessage('有哪些文件？');
    expect(state().runs[id]?.status).toBe('submitting');
    expect(shownTurns(state().messages[id], state().runs[id])).toMatchObject([{ question: '有哪些文件？', answer: '' }]);

    await vi.advanceTimersByTimeAsync(FRAME_MS);
    expect(await sending).toBe(true);
    const turn = core.lastTurn(id);
    expect(turn.options).toEqual({ permissionProfile: 'default', workspaceId: undefined, model: 'auto' });
    turn.tell({ type: 'tool', phase: 'start', toolCallId: 't', toolName: 'list', input: {} });
    expect(state().runs[id]).toMatchObject({ status: 'running', runId: 'run-1', output: '我先看看。' });

    turn.tell({ type: 'tool', phase: 'result', toolCallId: 't', toolName: 'list', output: 'a.txt' });
    turn.tell({ type: 'delta', text: '只有 a.txt。' }).tell({ type: 'done' });
    const live = shownTurns(state().messages[id], state().runs[id]);
    expect(live).toEqual([
      {
        id: 'run-1:user',
        question: '有哪些文件？',
        answer: '我先看看。\n\n只有 a.txt。',
        tools: [{ name: 'list', output: 'a.txt', status: 'completed' }],
      },
    ]);

    const reloaded = await openWindow(core);
    await reloaded.state().openConversation(id);
    await vi.advanceTimersByTimeAsync(0);
    expect(shownTurns(reloaded.state().messages[id], undefined)).toEqual(live);
  });
});
