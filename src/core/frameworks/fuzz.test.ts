/*
 * Feeds damaged variants of sample data to the parsers of local agent frames, stored history and
 * cloud agent frames. The fuzz callbacks assert nothing themselves: what they look for is an
 * exception, from a parser or from serializing its result. The samples are shared, so `EVENTS`
 * serves both as live frames and as history records. A table test at the end checks that one bad
 * record doesn't cost the reader the others.
 */
import { expect, test } from 'vitest';
import { fieldsOf, itemsOf } from '#shared/lib/fields';
import { fuzz } from '#shared/testing/fuzz';
import { DEEP_JSON, mutatedJson } from '#shared/testing/mutate';
import * as cloud from './cloud/client/frames.ts';
import { extractMemoryQueryResponses } from './cloud/client/memory-frames.ts';
import * as dataParts from './cloud/turns/data-parts.ts';
import { mapTeamPayloadToEvent } from './local/experts/team.ts';
import { extractHistoryFileBlocks } from './local/history/history-blocks.ts';
import { mapHistoryRecords } from './local/history/history-messages.ts';
import { readResponseFrame } from './local/link/frames.ts';
import { parseAskUserQuestions } from './local/questions/question-data.ts';
import { failureEnd, parseStreamOutcome, streamContent } from './local/turns/stream-content.ts';

/**
 * The input of 'tool_use' is JSON inside a string, while the content of 'tool_result' is a plain
 * object, so both forms get covered.
 */
const content = [
  { type: 'text', text: '答' },
  { type: 'tool_use', name: 'bash', input: '{"command":"ls"}' },
  { type: 'tool_result', name: 'bash', content: { ok: true } },
  { type: 'image', url: 'https://a/b.png', mimeType: 'image/png' },
];
const questions = [{ question: '继续？', header: '确认', options: [{ label: '是' }], tool_args: { path: '/a' } }];
/**
 * Keep 'chat.final' last: the frame with `is_final` below takes its result from `EVENTS.at(-1)`.
 */
const EVENTS = [
  { event_type: 'chat.delta', content: '答' },
  { event_type: 'chat.tool_call', tool_call: { name: 'bash', tool_call_id: '1', arguments: '{"command":"ls"}' } },
  { event_type: 'chat.tool_result', tool_name: 'bash', tool_call_id: '1', result: '{"success":false}' },
  { event_type: 'chat.file', files: [{ name: 'a.md', path: '/a.md', size: 3 }] },
  { event_type: 'chat.compaction', id: 1, compact_metadata: { before: { tokens: 9 } } },
  { event_type: 'chat.ask_user_question', questions },
  { event_type: 'team.task', event: { type: 'team.task.created', task_id: '1', title: '题', member_id: 'a' } },
  { event_type: 'chat.error', error: '坏', code: 500 },
  { event_type: 'chat.final', content },
];

// Results are serialized, as they are on their way to the window.

fuzz(
  'agent frames',
  mutatedJson<object>(
    ...EVENTS.map((event) => ({ request_id: 'r', body: { event_type: event.event_type, delta: event } })),
    { request_id: 'r', is_final: true, body: { result: EVENTS.at(-1) } },
    { request_id: 'r', status: 'failed', body: { code: 'error', message: '坏', details: { code: 1, status: 500 } } },
  ),
  (message) => {
    const frame = readResponseFrame(message);
    // Refusing a damaged frame is a valid outcome, so there is nothing more to try.
    if (!frame) return;
    const { eventType, data, result, failure } = frame;
    JSON.stringify([
      streamContent(frame),
      parseStreamOutcome(result),
      failure && failureEnd(failure),
      extractHistoryFileBlocks(data),
      mapTeamPayloadToEvent(eventType, data, 'c'),
      parseAskUserQuestions(data.questions, { id: 'i', source: 'ask_user_interrupt' }),
    ]);
  },
);

/**
 * Wraps the records in a response frame, so that they pass through `readResponseFrame` before they
 * are mapped. The envelope itself is never mutated, which is what the non-null assertion relies
 * on.
 */
function readHistory(records: object[]): string {
  const { result } = readResponseFrame({ request_id: 'r', body: { result: { records } } })!;
  return JSON.stringify(mapHistoryRecords('c', itemsOf(result.records), {}));
}

fuzz(
  'history records',
  mutatedJson([
    { id: 'r:user', role: 'user', timestamp: 1, content: '问 <a b="c">d</a>', files: [{ name: 'a', path: '/a' }] },
    ...EVENTS.map((event) => ({ id: 'r:assistant', role: 'assistant', timestamp: 2, ...event })),
  ]),
  readHistory,
);

/**
 * The samples nest from here on: the step is the payload of a command, the command lies in the
 * data of a part, and the part belongs to the artifact of `reply`.
 */
const step = { toolName: 'search', eventType: 'tool_result', result: { content: [{ type: 'text', text: '好' }] } };
const data = {
  commands: [{ header: { namespace: 'Common', name: 'StepInfo' }, payload: step }],
  reference: { items: [{ card: { params: { title: '题', link: { webLink: { url: 'https://a/b' } } } } }] },
};
const reply = { id: 't', result: { kind: 'artifact-update', artifact: { parts: [{ kind: 'data', data }] } } };

// The same reply is sent bare and as JSON text in `msgDetail`, so damage can hit the envelope as
// well as the text inside it. The third sample states its error in two ways at once, as an object
// and as flat fields.
fuzz(
  'cloud agent frames',
  mutatedJson<Record<string, unknown>>(
    reply,
    { msgType: 'agent_response', taskId: 't', msgDetail: JSON.stringify(reply) },
    { id: 't', error: { code: 1, message: '坏' }, errorCode: '5', errorMessage: '坏' },
  ),
  (frame) => {
    // Mutation may have removed or retyped any level. The fallback and the `fieldsOf` and
    // `itemsOf` calls keep the test's own digging from throwing, so that a failure points to a
    // parser.
    const { result } = cloud.rpcContentOf(frame) ?? {};
    const parts = itemsOf(fieldsOf(fieldsOf(result).artifact).parts);
    JSON.stringify([
      cloud.isCloudReply(frame),
      cloud.cloudInboundTaskId(frame),
      cloud.isCloudInboundTerminal(frame),
      extractMemoryQueryResponses(frame),
      parts.map((part) => dataParts.extractReferenceItems(part.data)),
      parts.flatMap((part) => dataParts.extractStepInfoCommands(part.data)).map(dataParts.stepInfoToolOutput),
    ]);
  },
);

/**
 * Converting this to a string throws a TypeError: its `toString` isn't callable, and the inherited
 * `valueOf` returns the object itself. Plain JSON can contain such an object, so a parser may meet
 * one wherever it expects text.
 */
const unprintable = { toString: 0 };

test.each([
  ['a very deep tool result', { event_type: 'chat.tool_result', result: JSON.parse(DEEP_JSON) as unknown }],
  ['very deep arguments as text', { content: [{ type: 'tool_use', input: DEEP_JSON }] }],
  ['an object as its event type', { event_type: unprintable }],
  ['an object as the name of a tool', { tool_call: { name: unprintable }, result: '' }],
  [
    'objects as texts of its parts',
    { content: content.map((part) => ({ ...part, name: unprintable, url: unprintable })) },
  ],
])('a record with %s leaves the rest of the history readable', (_, record) => {
  // The bad record stands between two good ones. Finding the text of the last shows that mapping
  // went on past it; whether the bad one is shown or dropped isn't checked.
  const records = [
    { role: 'user', content: '问' },
    { role: 'assistant', ...record },
    { role: 'assistant', content: '完' },
  ];
  expect(readHistory(records)).toContain('完');
});
