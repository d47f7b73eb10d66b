/*
 * Feeds mutated server responses to the report parsers, and the rows they return to the readers
 * that build blocks, answers and previews. The fuzz callback compares no results, so a bad
 * mutation shows up as an exception, from a reader or from the serialising. A separate test covers
 * one very deeply nested member.
 */
import { expect, test } from 'vitest';
import { STREAMING_TEXT_HEADER } from '#shared/mirror/ids';
import { CARD_ANSWER_HEADER, QUERY_CONVERSATIONS_EVENT, QUERY_TOPICS_EVENT } from '#shared/mirror/protocol';
import { fuzz } from '#shared/testing/fuzz';
import { DEEP_JSON, mutatedJson } from '#shared/testing/mutate';
import * as blocks from './interactions/assistant-blocks.ts';
import { extractDisplayStreamingSlice, extractSyncTopicInvokeRsp } from './interactions/directives.ts';
import { extractSyncTopicFileBlocks, extractSyncTopicQueryAttachments } from './interactions/files.ts';
import { parseQueryConversationsResponse, parseQueryTopicsResponse } from './topics/responses.ts';

/**
 * Holds each level that the reference reader descends through, so a mutation can break the path at
 * any step.
 */
const reference = { items: [{ card: { params: { title: '题', link: { webLink: { url: 'https://a/b' } } } } }] };
/**
 * Gives the readers a tool call, a streamed text, a card answer and an attachment to work on. The
 * attachment has no `fileName`, so its name has to be decoded from the URL.
 */
const interaction = {
  sync_interaction_id: 's',
  created_at: '5',
  query: { content: '问', metadata: { currentAgentAttachment: [{ fileUrl: 'https://q/%E6%8A%A5.pdf' }] } },
  response: {
    content: '答',
    tool_calls: [{ name: 'bash', arguments: { command: 'ls' }, result: '好' }],
    directives: [
      { header: STREAMING_TEXT_HEADER, payload: { streamingText: '答', reference } },
      { header: CARD_ANSWER_HEADER, payload: { answers: [{ question_id: 'q', selected_options: ['是'] }] } },
    ],
  },
};

fuzz(
  'report responses',
  mutatedJson<object>(
    {
      event: QUERY_CONVERSATIONS_EVENT,
      data: { conv_id: 'c', items: [interaction], deleted: [{ interaction_id: 1 }] },
    },
    { event: QUERY_TOPICS_EVENT, code: 0, data: { items: [{ conv_id: 'c', status: 1, last_message_at: 5 }], page: 1 } },
  ),
  (response) => {
    // Both parsers get each response, so each one also meets the event that is meant for the
    // other.
    const rows = parseQueryConversationsResponse(response)?.items ?? [];
    JSON.stringify([
      parseQueryTopicsResponse(response),
      rows.map((row) => [
        extractDisplayStreamingSlice(row),
        extractSyncTopicInvokeRsp(row),
        extractSyncTopicQueryAttachments(row),
        extractSyncTopicFileBlocks(row),
        blocks.buildLegacyAssistantBlocks(row, false),
        blocks.previewFromInteraction(row),
      ]),
    ]);
  },
);

test('a topic with a very deep member can be stored', () => {
  // The deep value stands where a plain status belongs. The topic has to survive with its
  // `conv_id` and still be serialisable.
  const items = [{ conv_id: 'c', status: JSON.parse(DEEP_JSON) as unknown }];
  expect(JSON.stringify(parseQueryTopicsResponse({ event: QUERY_TOPICS_EVENT, data: { items } }))).toContain('"c"');
});
