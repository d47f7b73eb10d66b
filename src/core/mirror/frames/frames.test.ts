/*
 * Feeds sample frames through the readers for both directions and checks what comes out. Frames
 * from the phone are checked as signals, sync updates and queries. Those from the agent pass
 * through extraction and translation in one go, so a failure there can lie in either step. Many
 * checks use toMatchObject, which lets extra fields pass, while toEqual compares the whole value.
 */
import { describe, expect, test } from 'vitest';
import type { EventOf } from '#shared/chat/events';
import type { Fields } from '#shared/lib/fields';
import {
  agentEvent,
  artifactFrame,
  cardPart,
  dataPart,
  requestFrame,
  responseFrame,
  textPart,
  TOPIC,
} from '../testing/frames.ts';
import {
  extractAgentEventQueries,
  extractSyncTopicUpdates,
  isClientConsumableAgentEventFrame,
} from './agent-events.ts';
import { buildMobileInvokeRspAnswers } from './card-records.ts';
import { mobileMirrorToChatStreamEvents } from './chat-events.ts';
import { extractInboundMobileCancel, extractInboundMobileHitlRsp, extractInboundMobileUser } from './inbound.ts';
import { extractOutboundAgentMirror } from './outbound.ts';

/**
 * Each signal of the frame gets the same streamed text: it stands for the answer before this frame
 * and doesn't grow from one signal to the next.
 */
const eventsOf = (frame: Fields, streamed = '') =>
  extractOutboundAgentMirror(frame).flatMap((signal) => mobileMirrorToChatStreamEvents(signal, 'local', streamed));

describe('frames from the phone', () => {
  test('a prompt gives its text, web files and variables', () => {
    // The padded path and the upper-case permission must come out as '/w' and 'full_access'.
    const clientVariables = { workspace: { path: ' /w ' }, permission: ' FULL_ACCESS ' };
    // Only one file may remain. The second and third parts share an address, so the first mention
    // stays and the name 'again' is lost, and the local path isn't a web address.
    const parts = [
      textPart('看看'),
      { kind: 'image', file: { url: 'https://f/a.png?sig=1' } },
      { kind: 'file', uri: 'https://f/a.png?sig=1', name: 'again' },
      { kind: 'file', uri: '/etc/passwd' },
      dataPart({ variables: { clientVariables, systemVariables: { device_type: 'pad' } } }),
    ];
    // The image has no name or type of its own: 'a.png' comes from the address without its query,
    // and the type follows from that name. The number 7 must become a string.
    expect(extractInboundMobileUser(requestFrame('t', parts, { conversationId: 'c', syncInteractionId: 7 }))).toEqual({
      kind: 'user',
      convId: 'c',
      taskId: 't',
      text: '看看',
      files: [{ name: 'a.png', url: 'https://f/a.png?sig=1', mimeType: 'image/png' }],
      workspacePath: '/w',
      permissionProfile: 'full_access',
      syncInteractionId: '7',
      senderDeviceType: 'pad',
    });
  });

  test("a stop request prefers its task's conversation to the top-level session", () => {
    // Without a conversationId or params, the lookup by task is the next candidate, ahead of the
    // frame's sessionId.
    const frame = { method: 'tasks/cancel', id: 't', sessionId: 'other' };
    expect(extractInboundMobileCancel(frame, () => TOPIC)).toMatchObject({ convId: TOPIC, taskId: 't' });
  });

  // An answer without any selected option is enough here, since naming the question already makes
  // it count.
  const answer = agentEvent('InvokeRsp', { answers: [{ questionId: 'q#0' }] });
  // The id t_hitl_1 belongs to the request that brings the answer, and 't' to the turn that asked.
  // The last row has no parts, so only the search through the whole frame can find the answer,
  // here inside nested arrays.
  test.each([
    ['commands', requestFrame('t_hitl_1', [dataPart({ commands: [answer] })])],
    ['events', requestFrame('t_hitl_1', [dataPart({ events: [answer] })])],
    ['some other place', requestFrame('t_hitl_1', [], { content: { deep: [[answer]] } })],
  ])('an answer in %s belongs to the turn that asked', (_, frame) => {
    expect(extractInboundMobileHitlRsp(frame)).toMatchObject({ taskId: 't', questionIds: ['q#0'] });
  });

  // Rows pair a payload with the fields of the one update it gives, or with undefined if it gives
  // none, as for a blank read_seq. Sequence numbers become numbers and ids become strings. Deleted
  // interactions may be bare ids or records, and the repeated 'a' counts once.
  test.each([
    [{}, undefined],
    [{ read_seq: ' ' }, undefined],
    [
      { read_seq: '12', read_interaction_id: 7 },
      { read_seq: 12, read_interaction_id: '7' },
    ],
    [{ status: 'deleted', interaction: { seq: 1 } }, { interaction: undefined }],
    [
      { deleted_interactions: ['a', { sync_interaction_id: 'a' }, 5, { interaction_id: ' b ' }] },
      { deleted_interactions: ['a', '5', 'b'].map((id) => ({ sync_interaction_id: id })) },
    ],
  ])('the sync payload %j', (payload, expected) => {
    const updates = extractSyncTopicUpdates(agentEvent('SyncTopicUpdate', { conv_id: 'c', ...payload }));
    // For arrays, toMatchObject also compares the length, so the empty list demands that there is
    // no update at all.
    expect(updates).toMatchObject(expected ? [expected] : []);
  });

  const query = agentEvent('WorkspaceQuery');
  // The last two columns aren't opposites. Beside an empty list nothing is unhandled, yet the
  // frame isn't consumable, and beside text the first value is undefined and not false.
  test.each([
    ['alone', [dataPart({ events: [query] })], false, true],
    ['beside an unknown event', [dataPart({ events: [query, agentEvent('Other')] })], true, false],
    ['beside an empty list', [dataPart({ events: [query] }), dataPart({ events: [] })], false, false],
    ['beside text', [dataPart({ events: [query] }), textPart('hi')], undefined, false],
  ])('a query %s', (_, parts, hasUnhandledEvents, isConsumable) => {
    expect(extractAgentEventQueries(requestFrame('t', parts))?.hasUnhandledEvents).toBe(hasUnhandledEvents);
    expect(isClientConsumableAgentEventFrame(requestFrame('t', parts))).toBe(isConsumable);
  });
});

describe('frames from the agent', () => {
  // The columns are the streamed answer, the final text, the append flag and the expected answer.
  // 'ok' gives way to five streamed characters, while the equally short '好的' stays because nothing
  // was streamed before it.
  test.each([
    ['a filler', '很长的回答', 'ok', false, '很长的回答'],
    ['the whole answer', '前半', '前半后半', false, '前半后半'],
    ['a short answer that was not streamed', '', '好的', false, '好的'],
    ['the last piece', '很长很长的前半，', '后半句', true, '很长很长的前半，后半句'],
    ['a piece that repeats the answer', '前半', '前半后半', true, '前半后半'],
  ])('a final frame with %s', (_, streamed, text, append, answer) => {
    const events = eventsOf(artifactFrame('t', [textPart(text)], { final: true, append }), streamed);
    expect(events.at(-1)).toMatchObject({ type: 'done', message: { blocks: [{ text: answer }] } });
    // Only the filler leaves the streamed answer as it is and so gives `done` alone; the other
    // rows have a replacing delta before it.
    expect(events).toHaveLength(answer === streamed ? 1 : 2);
  });

  // The same text has three fates: it is dropped for a canceled task, becomes the error of a
  // failed one and the status of a working one.
  test.each([
    ['canceled', 'aborted'],
    ['failed', 'error'],
    ['working', 'status'],
  ])('the state %s gives %s', (state, type) => {
    const status = { state, message: { parts: [textPart('正在查')] } };
    expect(eventsOf(responseFrame('t', { kind: 'status-update', status }))).toMatchObject([{ type }]);
  });

  test('a card keeps the turn open and shows the exact call', () => {
    const question = {
      question_id: 'q#0',
      question: '执行？',
      tool_name: 'run_command',
      tool_args: { command: 'login --password p4', call_goal: '登录' },
    };
    // The frame is final and has text, yet the approval must be the only event: no delta, and no
    // `done` that would close the turn while the card waits.
    const events = eventsOf(
      artifactFrame('t', [textPart('文字'), cardPart({ questions: [question] })], { final: true }),
    );
    // The command is expected letter for letter, password included, because the user must see the
    // very call that they approve.
    const presentation = { kind: 'exec', title: '权限审批', commandText: 'login --password p4', callGoal: '登录' };
    expect(events).toMatchObject([{ type: 'approval', approval: { id: 'q', origin: 'mobile-mirror', presentation } }]);
  });

  test("a card with several calls shows them all, and can't pass for one that the user has approved", () => {
    const questions = ['ls', 'rm a'].map((command) => {
      return { question_id: command, question: '执行？', tool_name: 'run_command', tool_args: { command } };
    });
    const [event] = eventsOf(artifactFrame('t', [cardPart({ questions })]));
    const { callHash, commandText } = (event as EventOf<'approval'>).approval.presentation;
    // Several calls have no single hash that could match an earlier approval. The command text is
    // a JSON list instead, with each call under the name of its tool.
    expect(callHash).toBeUndefined();
    expect(JSON.parse(commandText!)).toEqual(['ls', 'rm a'].map((command) => ({ run_command: { command } })));
  });

  test('tool calls get a phase, and the to-do list is left out', () => {
    // The first call has neither a status nor a result, so it counts as started. 'FAILED' must
    // match in upper case too. Each call sits in a part of its own and numbering starts again for
    // each part, so both fallback ids end in 1.
    const calls = [{ name: 'a', arguments: {} }, { name: 'a', status: 'FAILED' }, { name: 'update_todos' }];
    const parts = calls.map((toolCall) => dataPart({ toolCall }));
    expect(eventsOf(artifactFrame('t', parts))).toMatchObject([
      { phase: 'start', toolCallId: 'mobile-tool-t-1' },
      { phase: 'result', toolCallId: 'mobile-tool-t-1', isError: true },
    ]);
  });
});

test('an answer counts only for its own question', () => {
  const questions = ['甲？', '乙？'].map((question) => ({
    question_id: question,
    question,
    multi_select: false,
    options: [],
  }));
  // The first question must come back with an empty selection, and not with the answer that
  // happens to stand first in the list.
  expect(buildMobileInvokeRspAnswers(questions, [{ question: '乙？', selected_options: ['是'] }])).toEqual([
    { question_id: '甲？', selected_options: [] },
    { question_id: '乙？', selected_options: ['是'] },
  ]);
});
