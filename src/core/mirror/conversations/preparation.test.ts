import { expect, test } from 'vitest';
import { TurnRegister } from '#core/turns';
import type { FrameworkEvent } from '#shared/chat/events';
import { PhonePreparation } from './preparation.ts';

test('a message is refused if the permissions cannot be applied or its topic is deleted, and leaves no turn behind', async () => {
  const turns = new TurnRegister();
  let error: Error | undefined;
  const apply = async () => {
    if (error) throw error;
  };
  const preparation = new PhonePreparation({
    turns,
    agent: { permissions: { begin: apply, resume: apply }, chat: { abort: async () => undefined } },
    sessionMap: { getByPhoneConvId: () => undefined },
    permissionOf: () => 'default',
    isDeletedTopic: (convId) => convId === 'deleted',
  });
  await preparation.prepare({ kind: 'user', convId: 'c', taskId: 't1', text: '你好' });
  turns.observe({ type: 'ask-user', conversationId: 'c', runId: 't1', prompt: { id: 'q' } } as FrameworkEvent);

  error = new Error('locked');
  const answer = { questionIds: ['q#0'], userCancel: false, responderDeviceId: 'phone' };
  await expect(preparation.prepare({ kind: 'hitl-resolved', convId: 'c', taskId: 't1', ...answer })).rejects.toThrow(
    'locked',
  );
  await expect(preparation.prepare({ kind: 'user', convId: 'd', taskId: 't2', text: '你好' })).rejects.toThrow(
    'locked',
  );
  error = undefined;
  const late = preparation.prepare({ kind: 'user', convId: 'deleted', taskId: 't3', text: '你好' });
  await expect(late).rejects.toMatchObject({ code: 'TOPIC_DELETED' });
  expect(turns.all().map(({ id }) => id)).toEqual(['t1']);
});
