import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { IPC } from '#shared/bridge/contract';
import type { ChatMessage } from '#shared/chat/chat';
import { RISK_REJECTED } from '#shared/chat/risk';
import { delay } from '#shared/lib/async';
import { withChipsAtEnd } from '../chat-model/composer-draft.ts';
import { textFromMessage } from '../chat-model/messages.ts';
import { STOP_CONFIRMATION_MS } from './stop-requests.ts';
import { openTask } from './testing/open-window.ts';

beforeEach(() => void vi.useFakeTimers({ now: 1_800_000_000_000 }));
afterEach(() => void vi.useRealTimers());

async function openChat() {
  const window = await openTask();
  const { core, state, id } = window;
  const message = (messageId: string, text: string, marks: Partial<ChatMessage> = {}): ChatMessage => ({
    id: messageId,
    conversationId: id,
    role: messageId.endsWith(':user') ? 'user' : 'assistant',
    blocks: [{ type: 'text', text }],
    createdAt: Date.now(),
    ...marks,
  });
  return {
    ...window,
    message,
    receive: (...args: Parameters<typeof message>) =>
      state().handleStreamEvent({ type: 'message', conversationId: id, message: message(...args) }),
    shown: () => state().messages[id]!.map(textFromMessage),
    async talk(question: string, answer: string) {
      await vi.advanceTimersByTimeAsync(60_000);
      await state().sendMessage(question);
      core.lastTurn(id).emit({ type: 'delta', text: answer }).emit({ type: 'done' });
    },
  };
}

it.each([
  ['is known', true],
  ['is not known yet', false],
])('shows a turn once when it comes back under a sync id that %s', async (_, isKnown) => {
  const { core, state, id, talk, receive, shown } = await openChat();
  await talk('你好', '你好，需要什么帮助？');
  if (isKnown) {
    core.push(IPC.billing.roundCost, {
      conversationId: id,
      interactionId: 'run-1',
      syncInteractionId: 's',
      consumedPoints: 1,
      at: 1,
    });
    await vi.advanceTimersByTimeAsync(60_000);
  }
  receive('s:user', '你好', { syncInteractionId: 's' });
  receive('s:assistant', '你好，需要什么帮助？', { syncInteractionId: 's' });
  await state().refreshConversationMessages(id);
  expect(shown()).toEqual(['你好', '你好，需要什么帮助？']);

  core.push(IPC.chat.topicSync, { convId: 't', conversationId: id, deletions: { deletedInteractionIds: ['s'] } });
  expect([shown(), state().runs[id]]).toEqual([[], undefined]);
  await vi.advanceTimersByTimeAsync(0);
  expect(shown()).toEqual([]);
});

it('opens a run for a turn from the phone, but not for a late event of an ended one', async () => {
  const { state, id, talk, receive, shown } = await openChat();
  await talk('一', '答一');
  await vi.advanceTimersByTimeAsync(1000);
  receive('phone:user', '二');
  state().handleStreamEvent({ type: 'delta', conversationId: id, runId: 'phone', text: '答二' });
  expect([shown(), state().runs[id]?.output]).toEqual([['一', '答一', '二'], '答二']);
  state().handleStreamEvent({ type: 'done', conversationId: id, runId: 'phone' });
  state().handleStreamEvent({ type: 'delta', conversationId: id, runId: 'run-1', text: '迟到' });
  expect(state().runs[id]).toMatchObject({ runId: 'phone', status: 'completed' });
});

it('an answer is no news here if the phone has asked for it and read it while it was written', async () => {
  const { core, state, id, receive } = await openChat();
  await state().sendMessage('一');
  state().beginNewConversation();
  core.push(IPC.chat.topicSync, { convId: 't', conversationId: id, unread: false });
  core.lastTurn(id).emit({ type: 'done' });
  expect(state().conversations.find((row) => row.id === id)?.unread).toBe(true);

  const answer = async (runId: string, isRead: boolean) => {
    receive(`${runId}:user`, '二');
    state().handleStreamEvent({ type: 'delta', conversationId: id, runId, text: '答二' });
    if (isRead) core.push(IPC.chat.topicSync, { convId: 't', conversationId: id, unread: false });
    state().handleStreamEvent({ type: 'done', conversationId: id, runId });
    await vi.advanceTimersByTimeAsync(60_000);
    return state().conversations.find((row) => row.id === id)?.unread;
  };
  expect([await answer('a', true), await answer('b', false)]).toEqual([undefined, true]);
});

describe('a question that was deleted once', () => {
  it.each([
    ['the whole history', 100],
    ['only the latest turn', 2],
  ])('removes only its own turn with %s loaded', async (_, pageLength) => {
    const { core, state, id, message, shown } = await openChat();
    core.pageLength = pageLength;
    for (const [index, key] of ['a', 'b', 'c'].entries()) {
      core
        .historyOf(id)
        .push(
          message(`${key}:user`, '继续', { createdAt: index }),
          message(`${key}:assistant`, key, { createdAt: index }),
        );
    }
    await state().refreshConversationMessages(id);
    core.historyOf(id).splice(0, 2);
    await state().handleTopicSync({ convId: 't', conversationId: id, deletions: { deletedQueryTexts: ['继续'] } });
    await state().ensureFullConversationMessages(id);
    await state().refreshConversationMessages(id);
    expect(shown()).toEqual(['继续', 'b', '继续', 'c']);
  });
});

it('redacts an answer that is rejected after the next turn has begun', async () => {
  const { core, state, id, talk, shown } = await openChat();
  await talk('一', '不妥的回答');
  await talk('二', '答二');
  core.turns[0]!.emit({ type: 'error', error: '换个话题吧', errorCode: RISK_REJECTED });
  await state().refreshConversationMessages(id);
  expect(shown()).toEqual(['一', '换个话题吧', '二', '答二']);
});

it('ends a stop from the phone that is never confirmed, with or without a run', async () => {
  const { core, state, id, receive, turnOutcomes } = await openChat();
  receive('phone:user', '一');
  state().handleStreamEvent({ type: 'stopping', conversationId: id, runId: 'phone' });
  expect(state().messages[id]![0]!.stopRequest?.runId).toBe('phone');
  await state().sendMessage('二');
  core.lastTurn(id).emit({ type: 'stopping' });
  await vi.advanceTimersByTimeAsync(STOP_CONFIRMATION_MS);
  expect(turnOutcomes.readConversationRunOutcomes(id)).toMatchObject([
    { userMessageId: 'phone:user', status: 'aborted' },
    { userMessageId: 'run-1:user', status: 'aborted', expertNone: true },
  ]);
});

it("reads a team's history whole", async () => {
  const { state, id } = await openChat();
  state().setConversationExpert(id, 'team-1', 'team');
  await state().refreshConversationMessages(id);
  expect(state().historyPaging[id]?.fullLoad).toBe(true);
});

it('moves what the user wrote in tasks that another device deletes to new tasks, one by one', async () => {
  const { core, state, id, toast } = await openTask();
  const { id: otherId } = core.addConversation('另一个任务');
  await state().refreshConversations();
  core.readEnvironments = ['本地', '云端'];
  state().addComposerPrompt(id, '写到一半');
  state().addComposerPrompt(otherId, '另一段');
  state().addComposerPrompt('new-task', '已有的草稿');
  const texts = () => Object.values(state().composerDrafts).map(({ text }) => text);
  for (const conversationId of [id, otherId]) {
    core.conversations.splice(0, 1);
    await state().handleTopicSync({ convId: 'c', conversationId, deleted: true });
    expect(toast()?.message).toContain('空出后放入');
  }
  for (const draft of ['已有的草稿', '写到一半', '另一段']) {
    expect(state().composerDrafts['new-task']?.text).toBe(draft);
    expect(texts()).toContain('另一段');
    state().clearComposerAfterSend('new-task');
    await state().refreshConversations();
  }
  expect([texts(), toast()?.message]).toEqual([[], '任务已被删除，未发送的内容已放入新任务']);
});

it('gives up a file that was only offered to a task that another device deletes', async () => {
  const { core, state, id, toast } = await openTask();
  const chip = { kind: 'file' as const, name: '价格.csv', path: '/价格.csv', isOffered: true };
  state().updateComposerDraft(id, (draft) => withChipsAtEnd(draft, [chip]));
  expect(state().composerDrafts[id]).toMatchObject({ chips: [chip], uploadStates: {} });
  core.conversations.length = 0;
  await state().handleTopicSync({ convId: 'c', conversationId: id, deleted: true });
  expect([state().composerDrafts, toast()]).toEqual([{}, undefined]);
});

it('keeps a question that is still being sent when another device deletes its task', async () => {
  const { core, state, id } = await openTask();
  core.onSend = () => new Promise(() => {});
  state().enqueueQueuedSend({ id: 'first', conversationId: id, createdAt: 1, text: '算一下预算' });
  await vi.advanceTimersByTimeAsync(0);
  core.conversations.length = 0;
  await state().handleTopicSync({ convId: 'c', conversationId: id, deleted: true });
  expect(state().composerDrafts['new-task']?.text).toBe('算一下预算');
});

it('reads a long task list only now and then while an answer of another device arrives', async () => {
  const { core, state, id, message, shown } = await openChat();
  core.historyOf(id).push(message('s:user', '一'), message('s:assistant', ''));
  let lists = 0;
  core.onList = async () => {
    lists += 1;
    await delay(100);
  };
  for (let piece = 1; piece <= 30; piece += 1) {
    core.historyOf(id)[1] = message('s:assistant', `第 ${piece} 段`);
    void state().handleTopicSync({ convId: 't', conversationId: id });
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(lists).toBeLessThan(5);
  await vi.advanceTimersByTimeAsync(2000);
  expect(shown()).toEqual(['一', '第 30 段']);
});
