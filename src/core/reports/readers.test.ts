/*
 * Checks the readers and builders of report data by calling them directly, with no socket or timer
 * involved. The tables give input and expected result side by side. The streaming test goes
 * further and takes one state through merging, conversion to stored blocks and back, since an
 * answer has to survive that whole path.
 */
import { expect, test } from 'vitest';
import { STREAMING_TEXT_HEADER } from '#shared/mirror/ids';
import { buildAssistantBlocksFromStream, hasMeaningfulSyncTopicInteraction } from './interactions/assistant-blocks.ts';
import { isInteractionEnded } from './interactions/directives.ts';
import { extractSyncTopicQueryAttachments } from './interactions/files.ts';
import { parseInteractionRow } from './interactions/rows.ts';
import { mergeSyncTopicStreamState, streamStateFromBlocks, type SyncStreamState } from './interactions/stream-state.ts';
import { splitUtf8WsFrames } from './socket/fragments.ts';
import { buildReportAskUserAnswers, parseReportAskUserQuestions } from './turns/ask-user.ts';

/**
 * The defaults let a snapshot leave out either text: ['想'] brings reasoning alone, and [] brings
 * nothing.
 */
const merge = (state: SyncStreamState | undefined, [reasoningText = '', streamingText = '']: string[]) =>
  mergeSyncTopicStreamState(state, { reasoningText, streamingText, isStart: false, isFinal: false, references: [] });

test('an answer that reasoning interrupted stays whole when it is stored and continued', () => {
  // The third snapshot is older than the second and must change nothing. The fourth has different
  // reasoning, which opens a new segment, so the answer's new part has to follow in a segment of
  // its own.
  const snapshots = [['想'], ['想一想', '开头'], ['想', '开'], ['另一件事', '开头，结尾']];
  const state = snapshots.reduce(merge, undefined)!;
  expect(state.timeline).toEqual([
    { kind: 'thinking', key: 'thinking-0', text: '想一想' },
    { kind: 'text', key: 'text-1', text: '开头' },
    { kind: 'thinking', key: 'thinking-2', text: '另一件事' },
    { kind: 'text', key: 'text-3', text: '，结尾' },
  ]);
  // The empty merge hands back what was rebuilt. Had the rebuilding taken just the last text
  // segment, this would be '，结尾'.
  expect(merge(streamStateFromBlocks(buildAssistantBlocksFromStream(state, false)), []).output).toBe('开头，结尾');
});

test.each([
  [{ interaction_id: 42, seq: null }, { sync_interaction_id: '42' }],
  [
    { seq: '3', status: '1', createdAt: '5', consumedPoints: '2.5' },
    { seq: 3, created_at: 5, consumedPoints: 2.5 },
  ],
  [{ seq: '' }, undefined],
])('reads the row %j', (row, expected) => expect(parseInteractionRow(row)).toEqual(expected));

// A streamed isFinal outweighs finish_time. Without a directive, which undefined stands for here,
// finish_time decides. Status 1 means ended even if the stream says otherwise.
test.each([
  ['streams', { status: 0, finish_time: 5 }, false, false],
  ['has streamed its end', { status: 0 }, true, true],
  ['was never streamed', { status: 0, finish_time: 5 }, undefined, true],
  ['has just begun', { status: 0 }, undefined, false],
  ['failed', { status: 1 }, false, true],
])('knows whether a turn that %s has ended', (_, row, isFinal, expected) => {
  const directives = isFinal === undefined ? [] : [{ header: STREAMING_TEXT_HEADER, payload: { isFinal } }];
  expect(isInteractionEnded({ ...row, response: { content: '答', directives } })).toBe(expected);
});

test('a running turn that only repeats the title is shown once it has an attachment', () => {
  const isShown = (metadata = {}) =>
    hasMeaningfulSyncTopicInteraction({ status: 0, query: { content: '题', metadata } }, { topicTitle: '题' });
  // The name is the decoded last part of the URL's path, without its query. The entry that has no
  // URL yields no attachment.
  const metadata = { currentAgentAttachment: [{ fileUrl: 'https://q/%E6%8A%A5.pdf?sign=1' }, { fileId: 'x' }] };
  expect([isShown(), isShown(metadata)]).toEqual([false, true]);
  expect(extractSyncTopicQueryAttachments({ query: { metadata } })).toMatchObject([
    { name: '报.pdf', mimeType: 'application/pdf' },
  ]);
});

// Columns are the questions asked, the texts of the answers and the ids expected. An answer
// without text goes by its position, unless another answer's text has claimed that question. Ids
// count the original rows, so the blank second row leaves a gap between i#0 and i#2.
test.each([
  ['equal texts', ['运行？', '运行？'], ['运行？', '运行？'], ['i#0', 'i#1']],
  ['only the second question', ['甲', '乙'], ['乙'], ['i#1']],
  ['a position that a text has taken', ['甲', '乙'], ['', '甲'], ['i#0']],
  ['a skipped row', ['甲', ' ', '丙'], ['', ''], ['i#0', 'i#2']],
])('each question gets at most one answer, with %s', (_, asked, answered, ids) => {
  const rows = asked.map((question) => ({ question }));
  const questions = parseReportAskUserQuestions('i', rows, { idStrategy: 'interrupt-index' });
  const answers = answered.map((question) => ({ question, selected_options: ['好'] }));
  expect(buildReportAskUserAnswers(questions, answers).map(({ question_id }) => question_id)).toEqual(ids);
});

// These Chinese characters take 3 bytes each, so 4 bytes hold one and 7 hold two. The emoji takes
// 4 and no longer fits behind the 'a'.
test.each([
  ['一二三四', 4, [3, 3, 3, 3]],
  ['一二三四', 7, [6, 6]],
  ['a😀', 4, [1, 4]],
])('cuts %s at %i bytes between characters', (text, limit, sizes) => {
  expect(splitUtf8WsFrames(Buffer.from(text), limit).map(({ length }) => length)).toEqual(sizes);
});
