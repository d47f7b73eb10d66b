/*
 * Pins how stored history records become chat messages, with no agent involved. Small builders
 * make records without ids, except for `ask`, whose id opens a turn that the following records
 * fall to. `read` stamps them with times and calls `mapHistoryRecords`, and `answers` reduces the
 * assistant messages to short strings that a table of cases can compare.
 */
import { expect, it } from 'vitest';
import type { ChatMessage } from '#shared/chat/chat';
import type { Fields } from '#shared/lib/fields';
import { type HistoryMapping, mapHistoryRecords } from './history-messages.ts';

const ask = (run: string) => ({ id: `${run}:user`, role: 'user', content: '问' });
const say = (content: string, more: Fields = {}) => ({ role: 'assistant', content, ...more });
const delta = (content: string) => say(content, { event_type: 'chat.delta' });
const final = (content: string) => say(content, { event_type: 'chat.final' });
const error = (content: string) => say(content, { event_type: 'chat.error' });
const call = (id: string, more: Fields = {}) => ({ tool_call: { name: 'a', tool_call_id: id }, ...more });
const result = (id: string, more: Fields = {}) => ({ tool_name: 'a', tool_call_id: id, result: '好', ...more });

function read(records: Fields[], mapping: HistoryMapping = {}): ChatMessage[] {
  // The record is spread last, so a time of its own wins over the counter. The times must rise
  // because `answerMessages` sorts by them.
  const timed = records.map((record, index) => ({ timestamp: 10 + index, ...record }));
  return mapHistoryRecords('c', timed, mapping);
}

/** One line per answer message: its flags, then its blocks. */
function answers(records: Fields[], mapping?: HistoryMapping): string[] {
  return read(records, mapping)
    .filter(({ role }) => role === 'assistant')
    .map((message) => {
      const blocks = message.blocks.map((block) => (block.type === 'text' ? block.text : block.type));
      // A finished answer has no outcome, so `[]` disappears in `flat()` and the line starts with
      // the first block.
      return [message.outcome ?? [], ...blocks].flat().join('|');
    });
}

it.each<[string, Fields[], string[]]>([
  ['an answer that is only in the final record', [final('答')], ['答']],
  [
    'an answer in the message beside an empty content',
    [say('', { message: { parts: [{ type: 'output_text', text: '答' }] } }), { ...final(''), message: { text: '答' } }],
    ['答'],
  ],
  ['plain records without an end', [say('一'), ask('s'), say('二')], ['一', '二']],
  ['chunks that the final record repeats', [delta('你'), delta('好'), final('你好')], ['你好']],
  ['chunks that the final record completes', [delta('你'), final('你 好')], ['你 好']],
  [
    'a final record with the whole answer',
    [say('先看'), call('1'), result('1'), final('先看\n\n完成')],
    ['先看|tool_use|tool_result|完成'],
  ],
  ['text in a tool call', [call('1', { content: '先看' }), result('1'), final('完')], ['先看|tool_use|tool_result|完']],
  ['a turn that went on after an error', [error('超时'), final('答')], ['超时', '答']],
  ['an error before an empty final record', [say('半'), error('坏'), final('')], ['半', 'error|坏']],
  ['a turn that breaks off in a tool call', [call('1'), ask('s'), say('二')], ['aborted|tool_use', '二']],
  ['a cancelled tool', [call('1'), result('1', { result: '[cancelled]' })], ['aborted|tool_use|tool_result']],
  [
    'a resumption stored under another id',
    [call('1'), result('1', { id: 'x:assistant' }), say('完', { id: 'x:assistant' })],
    ['tool_use|tool_result|完'],
  ],
])('reads %s', (_case, records, expected) => {
  expect(answers([ask('r'), ...records])).toEqual(expected);
});

it('keeps calls apart that have the same id, but not one that is repeated after an approval', () => {
  const asked = { result: '需要确认', is_error: true };
  const records = [
    call('0'),
    result('0', asked),
    call('0'),
    result('0'),
    call('0'),
    result('0'),
    call('1'),
    result('1'),
  ];
  const blocks = read([ask('r'), ...records, final('完')]).flatMap((message) => message.blocks);
  const calls = blocks.flatMap((block) => (block.type === 'tool_use' ? [block.toolCallId] : []));
  const results = blocks.flatMap((block) => (block.type === 'tool_result' ? [block.toolCallId] : []));
  // The second call repeats one whose result only asked for approval, so it keeps the id `0`. The
  // third follows a real result, so it is a new call and gets `0#2`.
  expect(calls).toEqual(['0', '0', '0#2', '1']);
  expect(results).toEqual(calls);
});

it('marks an answer without an end as open only while its turn runs', () => {
  expect(answers([ask('r'), say('半')], { busySince: (key) => (key === 'r' ? 0 : undefined) })).toEqual(['open|半']);
  // The end at 1000 seconds is 1,000,000 ms. A turn busy since 500,000 has ended after that, but
  // one busy since 2,000,000 went on after what was only a pause.
  const paused = [ask('r'), say('先问你', { event_type: 'chat.final', timestamp: 1000 })];
  expect([500_000, 2_000_000].map((since) => answers(paused, { busySince: () => since }))).toEqual([
    ['先问你'],
    ['open|先问你'],
  ]);
  // On an older page no turn counts as the newest, so a dangling call is aborted. Without
  // `hasNewer` it would be open.
  expect(answers([ask('r'), call('1')], { hasNewer: true })).toEqual(['aborted|tool_use']);
});

it('takes the latest error of a running turn for a warning, unless the agent has been silent since', () => {
  const busySince = () => 0;
  // Needs the real clock, because only a recent error can become a warning. The default stamp of
  // 11 in the last case lies far in the past.
  const failure = { ...error('超时'), timestamp: Date.now() };
  expect(answers([ask('r'), failure], { busySince })).toEqual(['open|超时']);
  expect(answers([ask('r'), failure])).toEqual(['error|超时']);
  expect(answers([ask('r'), error('超时')], { busySince })).toEqual(['error|超时']);
});

it('gives turns without ids distinct ids that are the same in every read', () => {
  // The two questions differ only in the times that `read` adds, 10 and 12. `stableRecordId`
  // hashes the whole record, so this is enough to tell the turns apart.
  const records = [{ role: 'user', content: '问' }, say('一'), { role: 'user', content: '问' }, say('二')];
  const ids = read(records).map(({ id }) => id);
  expect(new Set(ids).size).toBe(4);
  expect(read(records).map(({ id }) => id)).toEqual(ids);
});

it("shows members' work only in a team timeline", () => {
  const [ann, bob] = [{ member_name: '安' }, { member_name: '波' }];
  const records = [
    ask('r'),
    say('分工', { member_name: '队长', role: 'leader' }),
    call('1', ann),
    { ...final('写好了'), ...bob },
    result('1', ann),
    { event_type: 'chat.file', files: [{ name: 'a.txt' }], ...bob },
    final('汇总'),
  ];
  expect(answers(records)).toEqual(['分工|file|汇总']);
  // The result joins its call although another member's text lies between them. The lead's second
  // part has index 3 among the parts, hence `#t-3`; without a handoff, only its first part keeps
  // the plain id.
  expect(read(records, { teamTimeline: true }).slice(1)).toMatchObject([
    { id: 'r:assistant', blocks: [{ text: '分工' }] },
    { memberName: '安', memberTool: true, blocks: [{ type: 'tool_use' }, { type: 'tool_result' }] },
    { memberName: '波', blocks: [{ text: '写好了' }, { type: 'file', memberName: '波' }] },
    { id: 'r:assistant#t-3', blocks: [{ text: '汇总' }] },
  ]);
});
