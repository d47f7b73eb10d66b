/*
 * Plays whole turns against a simulated core: sending, streaming, recovery from lost events, and
 * stopping. A test sends through the store, takes the turn from core.lastTurn, and lets it emit
 * events to the open windows or merely store them in the history. The result is read from runs and
 * messages, often folded together by shownTurns into what the user would see. Hooks such as
 * onSend, onAbort and onReadHistory have to be set before the call they are to affect. The clock
 * is fake, so frames and silence polls come when a test advances it.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { IPC } from '#shared/bridge/contract';
import type { ChatMessage } from '#shared/chat/chat';
import { ZarnError } from '#shared/lib/errors';
import { textFromMessage } from '../chat-model/messages.ts';
import type { ChatRun } from '../chat-model/run.ts';
import { turnWork } from '../chat-model/turn-tools.ts';
import { groupConversationTurns, liveRunForTurn, turnAnswer } from '../chat-model/turns.ts';
import { RUN_SILENCE_RECOVERY_MS } from './runs.ts';
import { openTask, openWindow } from './testing/open-window.ts';

// A fixed start makes times comparable, and the 20-second silence poll can be reached without
// waiting for it.
beforeEach(() => void vi.useFakeTimers({ now: 1_800_000_000_000 }));
afterEach(() => void vi.useRealTimers());

/**
 * Advanced before a test reads text whose delta was the last event. Text followed by a done event
 * is read without this wait.
 */
const FRAME_MS = 20;

/** The rendered chat: each question with its answer and tools. */
function shownTurns(messages: ChatMessage[] = [], run: ChatRun | undefined) {
  const turns = groupConversationTurns(messages);
  return turns.map((turn, index) => {
    // Just the last turn is flagged as last. Where a live run matches, its output stands in for
    // the stored answer, so a test sees which of the two sources the user would be shown.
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
  it('shows every event, including those that arrive before the send resolves', async () => {
    const { core, state, id } = await openTask();
    // The first text and a history refresh both happen while the send is pending, before its
    // caller can have learned the run's id. Neither may lose the question or the text.
    core.onSend = async (turn) => {
      turn.emit({ type: 'delta', text: '我先看看。' });
      await state().refreshConversationMessages(id);
    };
    // Not awaited, so that the state during the send can be checked: the question is already
    // shown, with an empty answer.
    const sending = state().sendMessage('有哪些文件？');
    expect(state().runs[id]?.status).toBe('submitting');
    expect(shownTurns(state().messages[id], state().runs[id])).toMatchObject([
      { question: '有哪些文件？', answer: '' },
    ]);

    await vi.advanceTimersByTimeAsync(FRAME_MS);
    expect(await sending).toBe(true);
    const turn = core.lastTurn(id);
    expect(turn.options).toEqual({ permissionProfile: 'default', workspaceId: undefined, model: 'auto' });
    // A tool call between two pieces of text separates them, which is why the answer expected
    // below has a blank line in the middle.
    turn.emit({ type: 'tool', phase: 'start', toolCallId: 't', toolName: 'list', input: {} });
    expect(state().runs[id]).toMatchObject({ status: 'running', runId: 'run-1', output: '我先看看。' });

    turn.emit({ type: 'tool', phase: 'result', toolCallId: 't', toolName: 'list', output: 'a.txt' });
    turn.emit({ type: 'delta', text: '只有 a.txt。' }).emit({ type: 'done' });
    const live = shownTurns(state().messages[id], state().runs[id]);
    expect(live).toEqual([
      {
        id: 'run-1:user',
        question: '有哪些文件？',
        answer: '我先看看。\n\n只有 a.txt。',
        tools: [{ name: 'list', output: 'a.txt', status: 'completed' }],
      },
    ]);

    // The second window gets no run passed to shownTurns, so its answer and tools come from the
    // stored history alone. They must equal the live view, down to the turn's id.
    const reloaded = await openWindow(core);
    await reloaded.state().openConversation(id);
    await vi.advanceTimersByTimeAsync(0);
    expect(shownTurns(reloaded.state().messages[id], undefined)).toEqual(live);
  });

  it('is joined whole after a reload, even if its next event comes first and the agent has stored nothing', async () => {
    const { core, state, id } = await openTask();
    await state().sendMessage('有哪些文件？');
    const turn = core.lastTurn(id);
    // With the history emptied, the question can reach the new window only through the turn that
    // is still open in the core.
    core.historyOf(id).length = 0;
    // Time passes so that the start of the turn differs from the moment of the reload. The check
    // of startedAt would otherwise pass with either.
    await vi.advanceTimersByTimeAsync(5000);

    // Not awaited: the tool event below has to arrive while the window is still opening.
    const opening = openWindow(core);
    turn.emit({ type: 'tool', phase: 'start', toolCallId: 't', toolName: 'list', input: {} });
    const reloaded = await opening;
    const run = reloaded.state().runs[id];
    expect(run).toMatchObject({ isAskedHere: true, startedAt: turn.startedAt });
    expect(shownTurns(reloaded.state().messages[id], run)).toMatchObject([
      { question: '有哪些文件？', tools: [{ name: 'list' }] },
    ]);
  });

  it('comes after the earlier ones even if the clock was set back', async () => {
    const { core, state, id } = await openTask();
    for (const question of ['一', '二']) {
      await state().sendMessage(question);
      // The answer is dated 0, long before its own question, so sorting by createdAt alone would
      // misplace it.
      const message: ChatMessage = {
        id: `${question}:assistant`,
        conversationId: id,
        role: 'assistant',
        blocks: [],
        createdAt: 0,
        syncInteractionId: `sync-${question}`,
      };
      core.lastTurn(id).emit({ type: 'done', message });
      // One day back after each turn, so the second question carries an earlier time than the
      // first.
      vi.setSystemTime(Date.now() - 86_400_000);
    }
    const turns = shownTurns(state().messages[id], state().runs[id]);
    expect(turns.map(({ question }) => question)).toEqual(['一', '二']);
  });

  it('discards the new task and notifies the composer when rejected as the first turn', async () => {
    const { core, state } = await openWindow();
    // A throw from this hook plays a core that refuses the turn.
    core.onSend = () => {
      throw new Error('[DESKTOP_SESSION_LIMIT] 同时进行的任务太多');
    };
    // The title is trimmed and its line break becomes a space.
    const id = await state().newConversation('  第一件事\n然后第二件  ');
    expect(core.conversations).toMatchObject([{ id, title: '第一件事 然后第二件' }]);
    const onTurnRejected = vi.fn();
    const sending = state().sendMessage('第一件事', {}, { onTurnRejected }, id);
    // The list is refreshed while the send is still pending. A task whose first turn has not been
    // accepted must not show up in it.
    await state().refreshConversations();
    expect(state().conversations).toEqual([]);

    expect(await sending).toBe(false);
    await vi.advanceTimersByTimeAsync(0);
    expect(onTurnRejected).toHaveBeenCalledOnce();
    // The code in brackets is cut from the notice, and the text after it is kept.
    expect(state()).toMatchObject({ chatSendNotice: '同时进行的任务太多', messages: {}, runs: {}, conversations: [] });
    // The folder made for the task has to go along with the task.
    expect([core.conversations, core.workspaces]).toEqual([[], []]);
  });

  it('shows a turn that the phone began while the refused question was being sent', async () => {
    const { core, state, id } = await openTask();
    core.onSend = () => {
      // The phone's turn starts between the send and its refusal. Putting back the run from before
      // the send would wipe it out, so the rollback has to leave a run with another id alone.
      const of = { conversationId: id, runId: 'phone' };
      core.push(IPC.chat.stream, { ...of, type: 'lifecycle', phase: 'started', startedAt: Date.now() });
      core.push(IPC.chat.stream, { ...of, type: 'delta', text: '手机上的回答' });
      throw new Error('拒绝');
    };
    expect(await state().sendMessage('你好')).toBe(false);
    await vi.advanceTimersByTimeAsync(FRAME_MS);
    expect(state().runs[id]).toMatchObject({ runId: 'phone', status: 'running', output: '手机上的回答' });
  });

  it('is followed if the core has it although its reply was lost', async () => {
    const { core, state, id } = await openTask();
    // A lost connection says nothing about whether the turn was accepted. Here the core has it, so
    // the send counts as successful and later events must find the run.
    core.onSend = () => Promise.reject(new ZarnError('连接已中断', 'BRIDGE_DISCONNECTED'));
    expect(await state().sendMessage('发邮件')).toBe(true);
    core.lastTurn(id).emit({ type: 'delta', text: '发好了' }).emit({ type: 'done' });
    expect(shownTurns(state().messages[id], state().runs[id])).toMatchObject([
      { question: '发邮件', answer: '发好了' },
    ]);
    expect(state().chatSendNotice).toBeUndefined();
  });

  it('explains a refusal by the code that the agent gives', async () => {
    const { core, state } = await openWindow();
    core.onSend = () => {
      // Here the number decides the notice, and the English text is not shown. The session limit
      // above is the opposite case, where the agent's own text is kept.
      throw new Error('[132005] team is busy');
    };
    await state().sendMessage('第一件事', {}, {}, await state().newConversation('第一件事'));
    expect(state().chatSendNotice).toBe('专家团正忙，请稍后操作');
  });

  it('starts a task with its own folder, model and permissions', async () => {
    const { core, state, storage } = await openWindow();
    core.models = [
      { id: 'small', label: '小' },
      { id: 'large', label: '大' },
    ];
    core.defaultModel = 'small';
    await state().refreshModels();
    state().setPermissionProfile('full_access');
    state().setModel('large');
    const id = await state().newConversation('整理文件夹');
    await state().openConversation(id);
    // An opened task stays out of the list until its first message is sent.
    await state().refreshConversations();
    expect(state().conversations).toEqual([]);
    await state().sendMessage('整理文件夹', {}, {}, id);

    const [workspace] = core.workspaces;
    expect(core.lastTurn(id).options).toEqual({
      permissionProfile: 'full_access',
      workspaceId: workspace!.id,
      model: 'large',
    });
    // Full access has moved to the task, and the choice for the next new task is back at the
    // default.
    expect(state()).toMatchObject({ activeConversationId: id, permissionProfile: 'default' });
    expect(state().conversations).toMatchObject([{ id, workspaceId: workspace!.id, permissionProfile: 'full_access' }]);

    core.lastTurn(id).emit({ type: 'done' });

    // Bindings survive a restart, and a model that is no longer offered is not sent.
    core.models = [{ id: 'small', label: '小' }];
    // The list still names large, the model bound to the task. As the core offers just small now,
    // that is what the next turn is sent with.
    const restarted = await openWindow(core, storage);
    expect(restarted.state().conversations).toMatchObject([{ id, workspaceId: workspace!.id, model: 'large' }]);
    await restarted.state().sendMessage('继续', {}, {}, id);
    expect(core.lastTurn(id).options).toMatchObject({ permissionProfile: 'full_access', model: 'small' });
  });

  it('keeps the permissions that the user picks for the next task while the first one is still being sent', async () => {
    const { state } = await openWindow();
    const id = await state().newConversation('第一件');
    // The first task already exists at this point, so the choice belongs to the one after it.
    // Finishing the send must not reset it.
    state().setPermissionProfile('full_access');
    await state().sendMessage('第一件', {}, {}, id);
    expect(state().permissionProfile).toBe('full_access');
  });

  it('does not pass its full access on to a task that is sent while it is being created', async () => {
    const { core, state } = await openWindow();
    state().setPermissionProfile('full_access');
    // Both calls start before either is done. Full access has to be used up when the first
    // creation begins; if that waited for its end, the second task would get it too.
    const ids = await Promise.all(['整理', '看文件'].map((text) => state().newConversation(text)));
    for (const id of ids) await state().sendMessage('开始', {}, {}, id);
    const profiles = ids.map((id) => core.lastTurn(id).options.permissionProfile);
    expect(profiles).toEqual(['full_access', 'default']);
  });

  it('has the permissions that the user last chose for new tasks, but never those of another user or full access', async () => {
    const { core, storage, state, userSwitch } = await openWindow();
    // Creates a task, sends its first message and returns the permissions that the core received,
    // which is what counts here rather than the setting shown.
    const profileOf = async () => {
      const id = await state().newConversation('整理');
      await state().sendMessage('开始', {}, {}, id);
      return core.lastTurn(id).options.permissionProfile;
    };
    state().setPermissionProfile('auto_approve');
    // The awaits in the array run one after the other, so the second value belongs to the next
    // task. This choice carries over.
    expect([await profileOf(), await profileOf()]).toEqual(['auto_approve', 'auto_approve']);
    state().setPermissionProfile('full_access');
    // Full access lasts for one task, after which the earlier auto_approve applies again.
    expect([await profileOf(), await profileOf()]).toEqual(['full_access', 'auto_approve']);

    state().setPermissionProfile('full_access');
    // Starting a scheduled task by chat also gives up the full access picked just before.
    await state().startCronChatCreate('my-pc');
    expect(state().permissionProfile).toBe('auto_approve');
    // A cloud task gets the default whatever was chosen. The choice itself is kept for the return
    // to the local environment.
    await state().setEnvironment('云端');
    expect(await profileOf()).toBe('default');
    await state().setEnvironment('本地');

    // A new window restores the last lasting choice, so full access is not carried across a
    // reload.
    state().setPermissionProfile('full_access');
    expect((await openWindow(core, storage)).state().permissionProfile).toBe('auto_approve');
    await userSwitch.switchTo('another');
    expect(state().permissionProfile).toBe('default');
  });

  it('keeps its files and model if the user opens a cloud task while the agent is starting', async () => {
    const { core, state } = await openWindow();
    core.models = [{ id: 'large', label: '大' }];
    const cloudTask = core.addConversation('云端的任务');
    cloudTask.group = '云端';
    await Promise.all([state().refreshModels(), state().refreshConversations()]);
    state().setModel('large');
    // The user moves to a cloud task while the creation is pending, which switches the environment
    // under it. The new task must keep the environment and model it was begun with.
    core.onCreate = async () => void (await state().openConversation(cloudTask.id));
    const id = await state().newConversation('看文件');
    expect(state().environment).toBe('云端');
    const files = [{ name: '甲.txt', path: '/甲.txt' }];
    await state().dispatchComposerEntry({ id: 'first', conversationId: id, createdAt: 1, text: '看文件', files });
    // The path in the text shows that the file was still handled as one of a local task.
    expect(core.lastTurn(id).text).toContain('"path":"/甲.txt"');
    expect(core.lastTurn(id).options.model).toBe('large');
  });

  it('ends from history when its terminal event is lost', async () => {
    const { core, state, id } = await openTask();
    await state().sendMessage('写一首诗');
    const turn = core.lastTurn(id).emit({ type: 'tool', phase: 'start', toolCallId: 't', toolName: 'write' });
    // The first poll finds the turn still open, so silence alone does not end it.
    await vi.advanceTimersByTimeAsync(RUN_SILENCE_RECOVERY_MS);
    expect(state().runs[id]?.status).toBe('running');

    // store adds to the history without sending an event, which is how a lost ending looks to the
    // window. The next poll has to find it there.
    turn.store({ type: 'delta', text: '春眠不觉晓' }).store({ type: 'done' });
    await vi.advanceTimersByTimeAsync(RUN_SILENCE_RECOVERY_MS);
    expect(state().runs[id]).toMatchObject({ status: 'completed', output: '春眠不觉晓' });
  });
});

it('a turn whose end was lost, and of which nothing is stored, is not shown as running for ever', async () => {
  const { core, state, id } = await openTask();
  await state().sendMessage('写一份报告');
  // Three polls pass with nothing in the history, but the core still lists the turn as open, so it
  // goes on.
  await vi.advanceTimersByTimeAsync(3 * RUN_SILENCE_RECOVERY_MS);
  expect(state().runs[id]?.status).toBe('running');
  // Now the turn is missing from the open ones and the history has no end for it either. The poll
  // then ends the run itself, with an error saying that no result was received.
  core.lastTurn(id).hasEnded = true;
  await vi.advanceTimersByTimeAsync(RUN_SILENCE_RECOVERY_MS);
  expect(state().runs[id]).toMatchObject({ status: 'error', error: expect.stringContaining('没有收到') });
});

it('a turn that waits goes on waiting, but not once it has ended without an event', async () => {
  const { core, state, id } = await openTask();
  await state().sendMessage('写一份报告');
  // The event sets the run to waiting in the window, and the assignment below makes the core
  // report the same when polled. If the two differed, the poll would take the core's state as news
  // and change the run.
  const turn = core.lastTurn(id).emit({ type: 'state', state: 'waiting' });
  turn.state = 'waiting';
  await vi.advanceTimersByTimeAsync(3 * RUN_SILENCE_RECOVERY_MS);
  expect(state().runs[id]?.status).toBe('waiting');
  // Once the turn is no longer open, a poll first sets the waiting run back to running, as no card
  // is left to answer, and then reads its end from the history.
  turn.store({ type: 'delta', text: '写好了' }).store({ type: 'done' });
  await vi.advanceTimersByTimeAsync(RUN_SILENCE_RECOVERY_MS);
  expect(state().runs[id]).toMatchObject({ status: 'completed', output: '写好了' });
});

it('turns keep their order when the clock is set back', async () => {
  const { core, state, id } = await openTask();
  await state().sendMessage('一');
  core.lastTurn(id).emit({ type: 'delta', text: '好' }).emit({ type: 'done' });
  const before = Date.now();
  // The second question gets a local time one hour before the first, while the history dates it no
  // earlier. Merging the two must not swap the turns.
  vi.setSystemTime(before - 3_600_000);
  await state().sendMessage('二');
  // The agent's timestamps never decrease.
  for (const message of core.historyOf(id).slice(-2)) message.createdAt = before;
  await state().refreshConversationMessages(id);
  expect(shownTurns(state().messages[id], state().runs[id]).map(({ question }) => question)).toEqual(['一', '二']);
});

describe('a window opened during a turn', () => {
  it('shows the whole turn without duplicates', async () => {
    const { core, state: first, id } = await openTask();
    await first().sendMessage('写一首诗');
    const turn = core.lastTurn(id).emit({ type: 'tool', phase: 'start', toolCallId: 't', toolName: 'list', input: 1 });
    // The tool has started before this window exists, and its result and the first line come
    // before the conversation is opened. The window has to combine what it reads with what it
    // receives, each part once.
    const { state } = await openWindow(core);
    turn.emit({ type: 'tool', phase: 'result', toolCallId: 't', toolName: 'list', output: 'a.txt' });
    turn.emit({ type: 'delta', text: '春眠不觉晓，\n' });
    await state().openConversation(id);
    await vi.advanceTimersByTimeAsync(FRAME_MS);
    turn.emit({ type: 'delta', text: '处处闻啼鸟' });
    await vi.advanceTimersByTimeAsync(FRAME_MS);
    const expected = {
      question: '写一首诗',
      answer: '春眠不觉晓，\n处处闻啼鸟',
      tools: [{ name: 'list', output: 'a.txt', status: 'completed' }],
    };
    expect(shownTurns(state().messages[id], state().runs[id])).toMatchObject([expected]);
    // The tool's input was sent before the window opened, so it shows that the earlier part of the
    // turn was recovered.
    expect(state().runs[id]).toMatchObject({ status: 'running', tools: [{ input: 1 }] });
    turn.emit({ type: 'done' });
    await vi.advanceTimersByTimeAsync(FRAME_MS);
    expect(state().runs[id]?.status).toBe('completed');
  });

  it('keeps events that arrive while older pages are loading', async () => {
    const { core, state: first, id } = await openTask();
    await first().sendMessage('写一首诗');
    const turn = core.lastTurn(id).emit({ type: 'delta', text: '春眠' });
    // One message to a page: the question and its answer take two reads.
    core.pageLength = 1;
    const { state } = await openWindow(core);
    let reads = 0;
    core.onReadHistory = () => {
      reads += 1;
      // The delta falls between the first page and the second. It must be added to the text once,
      // neither lost nor doubled.
      if (reads === 2) turn.emit({ type: 'delta', text: '不觉晓' });
    };
    await state().openConversation(id);
    await vi.advanceTimersByTimeAsync(FRAME_MS);
    expect(reads).toBe(2);
    expect(state().runs[id]?.output).toBe('春眠不觉晓');
  });

  it('shows the end of an answer that arrives while history is being read', async () => {
    const { core, state: first, id } = await openTask();
    await first().sendMessage('写一首诗');
    const turn = core.lastTurn(id).emit({ type: 'delta', text: '春眠' });
    const { state } = await openWindow(core);
    await state().openConversation(id);
    await vi.advanceTimersByTimeAsync(FRAME_MS);
    // From here on a read takes 100 ms, which leaves room for events in the middle of it.
    core.onReadHistory = () => new Promise((resolve) => setTimeout(resolve, 100));
    void state().refreshConversationMessages(id);
    await vi.advanceTimersByTimeAsync(FRAME_MS);
    // Both events arrive about 20 ms into the read. Its result may lack them and must not replace
    // the finished answer.
    turn.emit({ type: 'delta', text: '不觉晓' }).emit({ type: 'done' });
    await vi.advanceTimersByTimeAsync(300);
    // The empty object stands for the question, whose content does not matter here.
    expect(state().messages[id]).toMatchObject([{}, { blocks: [{ text: '春眠' }, { text: '不觉晓' }] }]);
  });

  it('sends a queued message once when history ends the turn', async () => {
    const { core, state: first, id } = await openTask();
    await first().sendMessage('写一首诗');
    const { state } = await openWindow(core);
    await state().openConversation(id);
    // Queued while the turn is running, so it has to wait for that turn's end, which here comes
    // from a poll instead of an event.
    state().enqueueQueuedSend({ id: 'next', conversationId: id, createdAt: 1, text: '继续' });
    core.lastTurn(id).store({ type: 'delta', text: '春眠不觉晓' }).store({ type: 'done' });
    // The second turn reports its start while its own send is still pending. That must not lead to
    // the queued message being sent again.
    core.onSend = async (turn) => {
      await Promise.resolve();
      turn.emit({ type: 'lifecycle', phase: 'started', startedAt: Date.now() });
    };
    await vi.advanceTimersByTimeAsync(RUN_SILENCE_RECOVERY_MS);
    const questions = state().messages[id]?.filter(({ role }) => role === 'user');
    // A second send would add run-3:user to the list.
    expect(questions?.map((question) => question.id)).toEqual(['run-1:user', 'run-2:user']);
    expect(state().queuedSends).toEqual({});
  });

  it('shows that the question was rejected', async () => {
    const { core, state: first, id } = await openTask();
    let refuse = () => {};
    // Holds the send open until refuse is called, so that a window can be opened in between.
    core.onSend = () => new Promise((_resolve, reject) => (refuse = () => reject(new Error('没有空位'))));
    void first().sendMessage('写一首诗');
    await vi.advanceTimersByTimeAsync(0);
    // This window did not send the question, yet it shows it before the core has accepted it, and
    // later has to learn of the refusal too.
    const { state } = await openWindow(core);
    expect(shownTurns(state().messages[id], state().runs[id])).toMatchObject([{ question: '写一首诗' }]);
    refuse();
    await vi.advanceTimersByTimeAsync(0);
    expect(state().runs[id]).toMatchObject({ status: 'error', error: '没有空位' });
  });
});

describe('stopping', () => {
  it('ends the turn and records the outcome locally', async () => {
    const { state, id, turnOutcomes } = await openTask();
    await state().sendMessage('数到一百万');
    // Two stops at once, like a double click, must leave a single outcome. The expected array has
    // one entry, so a second record would fail the test.
    await Promise.all([state().abortConversation(), state().abortConversation()]);
    expect(state().runs[id]).toMatchObject({ status: 'aborted', userStopped: true });
    expect(turnOutcomes.readConversationRunOutcomes(id)).toMatchObject([{ status: 'aborted', userText: '数到一百万' }]);
  });

  it('reports a failure and leaves the turn running', async () => {
    const { core, state, id, toast } = await openTask();
    core.onAbort = () => Promise.reject(new Error('连接断开（未收到 connection.ack）'));
    await state().sendMessage('数到一百万');
    await state().abortConversation();
    // The technical message of the error is replaced by an explanation for the user.
    expect(toast()).toMatchObject({ message: '停止失败，任务仍在运行', detail: '助手在启动时中断，请稍后重试' });
    expect(state().runs[id]?.status).toBe('running');
    // A failed stop must not cut the run off from its events: the later done still completes it.
    core.lastTurn(id).emit({ type: 'done' });
    expect(state().runs[id]?.status).toBe('completed');
  });

  it('withdraws a turn that the agent has not accepted yet', async () => {
    const { core, state, id } = await openTask();
    await state().sendMessage('第一句');
    core.lastTurn(id).emit({ type: 'delta', text: '好' }).emit({ type: 'done' });
    // Taken after a finished turn, so the test can tell whether the withdrawal brings back the
    // earlier run as well as the messages.
    const before = shownTurns(state().messages[id], state().runs[id]);

    let cancel = () => {};
    core.onSend = () => new Promise((_resolve, reject) => (cancel = () => reject(new Error('任务已取消'))));
    // The stop makes the pending send fail, as it does when a turn is cancelled before it is
    // accepted.
    core.onAbort = () => cancel();
    const sending = state().sendMessage('第二句');
    // The stop has to come after the core has received the second turn, or there would be no send
    // for cancel to reject.
    await vi.waitUntil(() => core.turns.length === 2);
    await state().abortConversation();
    expect(await sending).toBe(false);
    expect(shownTurns(state().messages[id], state().runs[id])).toEqual(before);
    // The user asked for this failure, so it is not announced as one.
    expect(state().chatSendNotice).toBeUndefined();
  });
});
