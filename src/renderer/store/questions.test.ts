import { expect, it } from 'vitest';
import type { ApprovalRequest, AskUserPrompt } from '#shared/chat/questions';
import { openTask, openWindow } from './testing/open-window.ts';

function approvalOf(conversationId: string, id: string): ApprovalRequest {
  const options = [{ label: '本次允许' }, { label: '拒绝' }];
  const presentation = { kind: 'exec' as const, title: '执行命令', options };
  return { id, conversationId, status: 'pending', createdAtMs: 5, expiresAtMs: 9, presentation };
}

/** A turn that waits for two approvals. */
async function openWaiting() {
  const window = await openTask();
  const { core, state, id } = window;
  await state().sendMessage('删除旧文件');
  for (const name of ['a', 'b']) {
    const approval = approvalOf(id, name);
    core.approvals.push(approval);
    core.lastTurn(id).emit({ type: 'approval', approval });
  }
  const waiting = () => state().runs[id]?.approvals?.map((approval) => approval.id);
  return { ...window, waiting, progress: () => state().approvalQueueProgress[id] };
}

it('resolves approvals one at a time, then resumes the turn', async () => {
  const { core, state, id, waiting, progress } = await openWaiting();
  const answers: unknown[] = [];
  core.onAnswer = (...answer) => void answers.push(answer);
  expect([waiting(), progress()]).toEqual([['a', 'b'], { completed: 0, total: 2 }]);

  const first = state().resolveApproval('a', '本次允许');
  expect(state().resolvingApprovals).toEqual({ a: id });
  await Promise.all([first, state().resolveApproval('a', '拒绝'), state().resolveApproval('b', '拒绝')]);
  expect([waiting(), progress(), answers]).toEqual([['b'], { completed: 1, total: 2 }, [['a', '本次允许']]]);

  await state().resolveApproval('b', '拒绝');
  expect([waiting(), progress(), state().resolvingApprovals]).toEqual([[], undefined, {}]);
  expect(state().runs[id]).toMatchObject({ status: 'running' });
});

it('reopens the question when submitting the answer fails', async () => {
  const { core, state, id, waiting, toast } = await openWaiting();
  core.onAnswer = () => Promise.reject(new Error('连接断开'));
  await state().resolveApproval('a', '本次允许');
  expect([waiting(), state().resolvingApprovals, toast()?.message]).toEqual([['a', 'b'], {}, '连接断开']);

  const prompt: AskUserPrompt = { id: 'q', conversationId: id, status: 'pending', questions: [], createdAtMs: 5 };
  core.prompts.push(prompt);
  core.lastTurn(id).emit({ type: 'ask-user', prompt });
  const answering = state().resolveAskUser('q', []);
  expect(state().runs[id]?.askUser?.status).toBe('submitting');
  await answering;
  expect(state().runs[id]?.askUser).toEqual(prompt);

  // The agent no longer waits for it, so trying again would fail forever.
  core.prompts.pop();
  await state().resolveAskUser('q', []);
  expect(state().runs[id]?.askUser).toBeUndefined();
});

it('keeps an approval mirrored from the phone, which the core does not list', async () => {
  const { core, state, id, waiting } = await openWaiting();
  core.lastTurn(id).emit({ type: 'approval', approval: { ...approvalOf(id, 'phone'), origin: 'mobile-mirror' } });
  core.approvals.splice(0);
  await state().refreshApprovals();
  expect(waiting()).toEqual(['phone']);
});

it('does not revive a stopped turn with an approval that is still listed', async () => {
  const { state, id } = await openWaiting();
  await state().abortConversation(id);
  await state().refreshQuestions();
  expect(state().runs[id]).toMatchObject({ status: 'aborted', approvals: undefined });
});

it.each([true, false])('takes the user to the experts after the turn, if the task is open: %s', async (isOpen) => {
  const { core, state, id } = await openTask();
  await state().sendMessage('找专家');
  const options = [
    { label: '继续', value: 'continue' },
    { label: '去挑选', value: 'summon' },
  ];
  const question = {
    question: '没有合适的专家',
    options,
    multiSelect: false,
    expertNoPlan: { confirmationId: 'n', candidateCount: 0 },
  };
  const prompt: AskUserPrompt = {
    id: 'q',
    conversationId: id,
    status: 'pending',
    questions: [question],
    createdAtMs: 5,
  };
  core.lastTurn(id).emit({ type: 'ask-user', prompt });
  await state().resolveAskUser('q', [{ question: question.question, selected_options: ['去挑选'] }]);
  expect(state().expertSummonNavigation).toMatchObject({ confirmationId: 'n', accepted: true, ready: false });
  if (!isOpen) state().clearActiveConversation();
  core.lastTurn(id).emit({ type: 'done' });
  expect(state().expertSummonNavigation?.ready ?? false).toBe(isOpen);
});

it('ignores questions for a turn that is stopping', async () => {
  const { core, state, id, waiting } = await openWaiting();
  core.onAbort = () => new Promise(() => {});
  void state().abortConversation(id);
  core.lastTurn(id).emit({ type: 'approval', approval: approvalOf(id, 'c') });
  expect([state().runs[id]?.status, waiting()]).toEqual(['stopping', ['a', 'b']]);
});

it('restores pending questions after a reload and drops resolved ones', async () => {
  const { core, state, id, waiting } = await openWaiting();
  const reloaded = await openWindow(core);
  expect(reloaded.state().runs[id]).toMatchObject({
    userMessageId: 'run-1:user',
    approvals: [{ id: 'a' }, { id: 'b' }],
  });

  core.approvals.shift();
  await state().refreshQuestions();
  expect(waiting()).toEqual(['b']);
  core.lastTurn(id).emit({ type: 'hitl-resolved', interruptId: 'b', kind: 'approval' });
  expect(waiting()).toEqual([]);
});

it('shows the questions of one turn one after another', async () => {
  const { core, state, id } = await openTask();
  await state().sendMessage('并行调研');
  for (const name of ['q1', 'q2', 'q3']) {
    const prompt: AskUserPrompt = { id: name, conversationId: id, status: 'pending', questions: [], createdAtMs: 5 };
    core.prompts.push(prompt);
    core.lastTurn(id).emit({ type: 'ask-user', prompt });
  }
  const shown = () => state().runs[id]?.askUser?.id;
  await state().refreshQuestions();
  // The user may be typing its answer.
  expect(shown()).toBe('q1');
  // Answered on the phone.
  core.prompts.shift();
  core.lastTurn(id).emit({ type: 'hitl-resolved', interruptId: 'q1', kind: 'ask-user' });
  await expect.poll(() => shown()).toBe('q2');
  await state().resolveAskUser('q2', []);
  expect(shown()).toBe('q3');
  await state().resolveAskUser('q3', []);
  expect(shown()).toBeUndefined();
});
