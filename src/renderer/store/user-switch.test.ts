import { expect, it } from 'vitest';
import { openTask } from './testing/open-window.ts';
import { reconcileUserLocalState } from './user-switch.ts';

it('shows nothing to the next user that was begun for the one before', async () => {
  const { core, state, storage, id } = await openTask();
  expect(reconcileUserLocalState(storage, '1001')).toBe(true);
  state().setModel('secret-model', id);
  state().setComposerDraft('new-task', '写给自己的话');
  core.addWorkspace('私人');

  const opened: (() => void)[] = [];
  const wait = () => new Promise<void>((resolve) => opened.push(resolve));
  Object.assign(core, { onSend: wait, onList: wait, onReadHistory: wait, onFolderCheck: wait, onAnswer: wait });
  const late = [
    state().refreshConversations(),
    state().refreshConversationMessages(id),
    state().sendMessage('还没发出'),
    state().openConversation(id),
  ];
  state().enqueueQueuedSend({ id: 'queue-1', conversationId: id, createdAt: 1, text: '排队' });
  await Promise.resolve();

  expect(reconcileUserLocalState(storage, ' 1002 ')).toBe(true);
  state().resetForUserSwitch();
  core.conversations.splice(0);
  const empty = state();
  core.lastTurn(id).tell({ type: 'tool', phase: 'start', toolCallId: 't', toolName: 'read' });
  for (const open of opened) open();
  await Promise.all(late);

  expect(state()).toMatchObject({ conversations: [], messages: {}, queuedSends: {}, composerDrafts: {}, workspaces: [] });
  expect(state().activeConversationId).toBeUndefined();
  expect(state().chatSendNotice).toBeUndefined();
  expect(empty.messages).toEqual({});
  expect(reconcileUserLocalState(storage, '1002')).toBe(false);
  expect(reconcileUserLocalState(storage, '  ')).toBe(false);
  Object.assign(core, { onList: () => {} });
  await state().init();
  expect(state()).toMatchObject({ model: 'auto', conversations: [], conversationsLoaded: true });
});
