/*
 * Checks how stored messages, local messages and the answer of an ended run come together in one
 * list without losing or doubling an answer. Most cases build messages with a helper that derives
 * the role from the id and the time from a shared counter, so the order in which a test creates
 * its messages is also their order in time. The ids carry the turn: "a:user" and "a:assistant"
 * belong together, and a "#" suffix marks a part of that answer.
 */
import { describe, expect, it, test } from 'vitest';
import type { ChatBlock, ChatMessage } from '#shared/chat/chat';
import { hashMessageContent, textsSimilar } from './message-content.ts';
import {
  conversationMessagesUnchanged,
  mergeConversationMessages,
  resolvePreviousRunSnapshot,
  upsertAssistantInConversation,
} from './message-list.ts';
import type { ChatRun } from './run.ts';

/**
 * Shared by all tests and never reset, so tests may rely on the order of the times but not on
 * their values.
 */
let clock = 0;

/**
 * An id that doesn't end in ":user", such as "cloud-msg-1", gives an assistant message. The marks
 * are spread last and can therefore override the time.
 */
function message(id: string, content: string | ChatBlock[], marks: Partial<ChatMessage> = {}): ChatMessage {
  return {
    id,
    conversationId: 'c1',
    role: id.endsWith(':user') ? 'user' : 'assistant',
    blocks: typeof content === 'string' ? [{ type: 'text', text: content }] : content,
    createdAt: ++clock,
    ...marks,
  };
}

const texts = (messages: ChatMessage[]) =>
  messages.flatMap(({ blocks }) => blocks.flatMap((block) => (block.type === 'text' ? [block.text] : [])));

describe('merging stored messages into local ones', () => {
  it('keeps unchanged and local messages and adds new ones', () => {
    const local = [message('a:user', '一'), message('a:assistant', '答一'), message('b:user', '二')];
    const answer = message('b:assistant', '答二');
    // The first question is absent from the stored list and must survive. The clones are equal to
    // the local messages but are other objects, which gives the identity check below its meaning.
    const merged = mergeConversationMessages(local, [...structuredClone(local.slice(1)), answer]);
    expect(merged).toEqual([...local, answer]);
    expect(merged.slice(0, 3).every((kept, index) => kept === local[index])).toBe(true);
  });

  test('a snapshot stays until its whole answer is stored', () => {
    const question = message('a:user', '一');
    const file: ChatBlock = { type: 'file', url: '/w/表.xlsx' };
    const snapshot = message('a:assistant', [{ type: 'text', text: '答' }, file], { transient: true });
    const local = [question, snapshot];
    const parts = [message('a:assistant#b1', '答'), message('a:assistant#b2', [file])];
    const open = parts.map((part) => ({ ...part, outcome: 'open' as const }));

    expect(mergeConversationMessages(local, [question])).toEqual(local);
    // The open parts share the base id of the snapshot, so they are held back while it stays,
    // instead of appearing beside it.
    expect(mergeConversationMessages(local, [question, ...open])).toEqual(local);
    // The text alone is not enough, because the file of the snapshot is not among the stored
    // parts.
    expect(mergeConversationMessages(local, [question, parts[0]!])).toEqual(local);
    expect(mergeConversationMessages(local, [question, ...parts])).toEqual([question, ...parts]);
    // A rejected snapshot stays even when every part is stored.
    const withheld = [question, { ...snapshot, riskRejected: true as const }];
    expect(mergeConversationMessages(withheld, parts)).toEqual(withheld);
  });

  test.each([
    ['a:assistant', ['a:assistant#handoff-p-before', 'a:assistant#handoff-p-after']],
    ['a:assistant#b-error', ['a:assistant#b-warning-0', 'a:assistant']],
  ])('a part %s that was read during the turn gives way to the finished answer', (openId, ids) => {
    const question = message('a:user', '一');
    // Must be created before the parts: a part is dropped only if its time is lower than that of
    // the last stored part. With the question at 1, this is 2 and the parts are 3 and 4, so 2 < 4
    // removes it.
    const local = [question, message(openId, '半')];
    // The ids make the texts differ. Those of the two handoff parts share 28 of 33 characters,
    // about 0.848, just below the 0.85 at which texts count as similar.
    const parts = ids.map((id) => message(id, `${id} 的内容`));
    expect(mergeConversationMessages(local, [question, ...parts])).toEqual([question, ...parts]);
    // A page may begin in the middle of the answer.
    expect(mergeConversationMessages(local, parts)).toEqual([...local, ...parts]);
  });
});

test('an answer is inserted after its question and replaces its parts', () => {
  const list = [
    message('a:user', '一'),
    message('a:assistant#b1', '半'),
    message('a:assistant#b2', '句'),
    message('b:user', '二'),
  ];
  // Both parts of turn a are removed, and the answer goes in before the next question, at index 1.
  const answer = message('a:assistant', '整句');
  expect(texts(upsertAssistantInConversation(list, answer))).toEqual(['一', '整句', '二']);
  const last = message('b:assistant', '答二');
  expect(upsertAssistantInConversation(list, last).at(-1)).toBe(last);
});

/**
 * The run id has to match the "a:" message ids, since the tests find the answer of the run through
 * them.
 */
const endedRun: ChatRun = {
  conversationId: 'c1',
  runId: 'a',
  userMessageId: 'a:user',
  userText: '一',
  status: 'completed',
  startedAt: 1,
  endedAt: 2,
  thinking: '',
  output: '答',
  tools: [],
  files: [],
};

test('the answer of a run is added only once', () => {
  const question = message('a:user', '一');
  expect(resolvePreviousRunSnapshot(endedRun, [question])).toMatchObject({ id: 'a:assistant', transient: true });
  expect(resolvePreviousRunSnapshot(endedRun, [question, message('a:assistant', '答')])).toBeUndefined();
  expect(resolvePreviousRunSnapshot({ ...endedRun, status: 'running' }, [question])).toBeUndefined();
  // The text is equal, but the id names another turn, so the content must not count as a match.
  expect(resolvePreviousRunSnapshot(endedRun, [question, message('b:assistant', '答')])).toBeDefined();
  const joined: ChatRun = { ...endedRun, joinedMidway: true };
  const opened = message('a:assistant#b1', '开头', { outcome: 'open' });
  // The output "答" doesn't begin with the stored "开头", so the stored part takes precedence. In the
  // rebuilt run below the output does begin with it, and the snapshot is returned.
  expect(resolvePreviousRunSnapshot(joined, [question, opened])).toBeUndefined();
  const rebuilt: ChatRun = { ...joined, output: '开头和后来的' };
  expect(resolvePreviousRunSnapshot(rebuilt, [question, opened])).toMatchObject({ id: 'a:assistant' });
});

test.each<[string, ChatMessage, boolean]>([
  ['the same content', { ...message('a:assistant', '答'), createdAt: 0 }, true],
  ['different text', message('a:assistant', '答。'), false],
  [
    'an extra block',
    message('a:assistant', [
      { type: 'text', text: '答' },
      { type: 'file', url: '/a' },
    ]),
    false,
  ],
  ['an added stop flag', message('a:assistant', '答', { outcome: 'aborted' }), false],
])('compares message lists with %s', (_, next, unchanged) => {
  // The first row has time 0 and this message a small counter value. They count as unchanged
  // because sameMessage tolerates differences below 2000 ms.
  expect(conversationMessagesUnchanged([message('a:assistant', '答')], [next])).toBe(unchanged);
});

test('a snapshot and the same answer stored under another id become one message', () => {
  const question = message('a:user', '一');
  const file: ChatBlock = { type: 'file', url: '/w/表.xlsx' };
  const snapshot = message('a:assistant', [{ type: 'text', text: '报告已经 写好' }, file], { transient: true });
  const stored = message('cloud-msg-1', '报告已经写好了。');
  const merged = mergeConversationMessages([question, snapshot], [stored]);
  // The stored text has 8 characters against 7 in the snapshot, so its id and text win, while the
  // file comes from the snapshot. The result is no longer transient.
  expect(merged).toEqual([question, { ...stored, blocks: [...stored.blocks, file] }]);
  expect(resolvePreviousRunSnapshot({ ...endedRun, output: '报告已经写好' }, merged)).toBeUndefined();

  // Repeats the answer of the first turn word for word. It stays because folding doesn't cross a
  // user message.
  const repeated = [message('b:user', '再说一遍'), message('b:assistant', '报告已经写好了。')];
  expect(mergeConversationMessages(merged, repeated)).toEqual([...merged, ...repeated]);
});

// The first pair shares 11 of 13 characters, about 0.846, and just fails; the second shares 14 of
// 15. Nine characters are too few for anything but equality, 69 of 100 is below the length ratio
// of 0.7, and texts without any visible character never match.
test.each([
  ['今天的天气非常好适合出门', '今天天气非常好，适合出门', false],
  ['今天的天气非常好适合出门散步', '今天的天气非常好，适合出门散步', true],
  ['123456789', '123456780', false],
  ['a'.repeat(69), 'a'.repeat(100), false],
  ['', ' ', false],
])('similarity of %j and %j', (a, b, isSimilar) => {
  expect(textsSimilar(a, b)).toBe(isSimilar);
});

test('the content hash is stable', () => {
  // Pins the exact value, which depends on the role, the time and the order in which the block
  // fields are fed. The id only sets the role here.
  expect(hashMessageContent(message('a:user', 'abc', { createdAt: 0 }))).toBe('18tmhqt');
});

test('a history without ids takes the ids shown, and equal turns stay two', () => {
  const turns = (...keys: string[]) =>
    keys.flatMap((key) => [message(`${key}:user`, '继续'), message(`${key}:assistant`, '好')]);
  const shown = turns('a', 'b');
  // Both turns read the same, so they can be matched only by their order. The result has the ids
  // and times of the shown messages.
  const merged = mergeConversationMessages(shown, turns('record-1', 'record-2'));
  expect(merged).toEqual(shown);
});

test('equal answers with different ids stay separate, even if their questions have equal times or are missing', () => {
  // Built by hand because the helper would give each message its own time.
  const messages = ['a', 'b'].flatMap((run) =>
    (['user', 'assistant'] as const).map((role) => ({
      id: `${run}:${role}`,
      conversationId: 'c',
      role,
      createdAt: 1,
      blocks: [{ type: 'text' as const, text: '好的' }],
    })),
  );
  expect(mergeConversationMessages([], messages)).toHaveLength(4);
  // Without questions both answers fall into one turn and their texts are equal, so only the turns
  // named by their ids keep them apart.
  expect(
    mergeConversationMessages(
      [],
      messages.filter(({ role }) => role === 'assistant'),
    ),
  ).toHaveLength(2);
});
