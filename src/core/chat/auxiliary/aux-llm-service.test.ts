/*
 * Runs the service against a fake model and an in-memory title, with a clock that the tests move
 * by hand. `setUp` records the name of each model called, so the tests can check both the results
 * and which calls were made, in which order. The cases cover automatic titles, the pause after a
 * failed preferred model, and replaced or cancelled polishes.
 */
import { expect, test } from 'vitest';
import { buildAgentInput } from '#shared/chat/user-context';
import { type AuxLlmDeps, AuxLlmService } from './aux-llm-service.ts';
import { GLOBAL_CONCURRENCY } from './call-gate.ts';
import { AuxError } from './errors.ts';
import { AUX_PREFERRED_MODEL, PREFERRED_MODEL_RETRY_TTL_MS } from './model-chain.ts';

/**
 * The configured model is `own`, which differs from the preferred one, so a call starts with the
 * preferred model unless that is paused.
 */
function setUp(reply: NonNullable<AuxLlmDeps['callModel']>, title = '新对话') {
  const state = { title, now: 1, models: [] as string[] };
  const service = new AuxLlmService({
    logger: { info() {}, warn() {} },
    configProvider: () => ({ apiBase: '', proxyKey: 'key', model: 'own' }),
    getConversationTitle: async () => state.title,
    renameConversation: async (_id, next) => void (state.title = next),
    getConversationTurns: async () => [],
    now: () => state.now,
    callModel(config, request) {
      state.models.push(config.model);
      return reply(config, request);
    },
  });
  return { service, state };
}

// In turn: a title that still equals the question apart from spacing is replaced, a title the user
// chose stays, a greeting without attachments changes nothing, and a vague question with a file
// gets the fixed title. In the last case the old title is the conversation's id, which counts as
// unnamed.
test.each([
  { query: '整理  报销单', before: '整理 报销单', after: '标题', calls: 1 },
  { query: '整理报销单', before: '我起的名字', after: '我起的名字', calls: 0 },
  { query: '你好！', before: '你好！', after: '你好！', calls: 0 },
  {
    query: buildAgentInput('看看这个', { files: [{ name: 'a', path: '/a' }] }),
    before: 'c',
    after: '附件分析',
    calls: 0,
  },
])('the automatic title turns "$before" into "$after"', async ({ query, before, after, calls }) => {
  const { service, state } = setUp(async () => '<title>标题</title>', before);
  await service.autoTitle('c', query, true);
  expect([state.title, state.models.length]).toEqual([after, calls]);
});

// The first call uses up both failures: preferred, `own`, then `own` again with success. The
// second goes straight to `own`. Once the clock reaches the end of the pause, the third tries the
// preferred model again.
test('a preferred model that fails is skipped for a while, and the configured one is tried twice', async () => {
  let failures = 2;
  const { service, state } = setUp(async () => {
    if (failures-- > 0) throw new AuxError('upstream', '不可用');
    return '名字';
  });
  await service.suggestCronNames('喝水');
  await service.suggestCronNames('喝水');
  state.now += PREFERRED_MODEL_RETRY_TTL_MS;
  await service.suggestCronNames('喝水');
  expect(state.models).toEqual([AUX_PREFERRED_MODEL, 'own', 'own', 'own', AUX_PREFERRED_MODEL]);
});

test('a polish that is replaced while it waits never reaches the model, and a running one can be cancelled', async () => {
  const { service, state } = setUp(async (_config, { signal, messages }) => {
    if (messages.at(-1)!.content.includes('最新')) return '结果';
    // Stays pending until it is aborted, so these calls hold their permits for as long as the test
    // needs.
    return new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  });
  const keys = Array.from({ length: GLOBAL_CONCURRENCY }, (_, index) => `busy-${index}`);
  const calls = Promise.allSettled([
    ...keys.map((draftKey) => service.polish({ draft: '草稿', draftKey })),
    service.polish({ draft: '草稿', conversationId: 'c' }),
    service.polish({ draft: '最新', conversationId: 'c' }),
  ]);
  // The calls reach the model only after several asynchronous steps, so the test waits until the
  // permits are in use before it cancels.
  await expect.poll(() => state.models.length).toBe(GLOBAL_CONCURRENCY);
  for (const draftKey of keys) service.cancelPolish({ draftKey });
  const outcomes = (await calls).map((call) => (call.status === 'fulfilled' ? call.value.text : call.reason.message));
  expect(outcomes).toEqual([...keys.map(() => '用户取消'), '润色已取消', '结果']);
  // Two busy calls and the newest draft make three. The cancelled ones don't go on to the
  // configured model, and the replaced draft adds none.
  expect(state.models).toHaveLength(GLOBAL_CONCURRENCY + 1);
});
