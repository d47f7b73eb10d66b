import { isTooDeep } from '#shared/lib/json';
import { fuzz } from '#shared/testing/fuzz';
import { mutatedJson } from '#shared/testing/mutate';
import * as events from './frames/agent-events.ts';
import { mobileMirrorToChatStreamEvents } from './frames/chat-events.ts';
import * as inbound from './frames/inbound.ts';
import { extractOutboundAgentMirror } from './frames/outbound.ts';
import { agentEvent, artifactFrame, cardPart, dataPart, requestFrame, textPart } from './testing/frames.ts';

const update = {
  conv_id: 'c',
  status: 0,
  read_seq: '3',
  topic_summary: { title: '题', last_message_at: 5 },
  interaction: { sync_interaction_id: 's', seq: 1, query: { content: '问' }, response: { directives: [{}] } },
  deleted_interactions: ['a', { sync_interaction_id: 'b' }],
};

fuzz(
  'phone frames and sync updates',
  mutatedJson(
    requestFrame('t', [
      textPart('看看 <a>b</a>'),
      { kind: 'file', file: { uri: 'https://a/%E6%8A%A5.pdf' } },
      dataPart({ variables: { clientVariables: { workspace: { path: '/w' }, permission: 'full_access' } } }),
    ]),
    requestFrame('t_hitl_1', [dataPart({ events: [agentEvent('InvokeRsp', { answers: [{ questionId: 'q#0' }] })] })]),
    requestFrame('t', [dataPart({ events: [agentEvent('SyncTopicUpdate', update)] })]),
    { method: 'tasks/cancel', params: { id: 't', sessionId: 'c' } },
  ),
  (frame) => {
    // The relay drops such a frame before it reads it.
    if (isTooDeep(frame)) return;
    JSON.stringify([
      inbound.extractInboundMobileUser(frame),
      inbound.extractInboundMobileCancel(frame, () => undefined),
      inbound.extractInboundMobileHitlRsp(frame),
      inbound.extractUserTaskFrameContext(frame),
      inbound.mobileFrameConversationKeys(frame),
      events.extractSyncTopicUpdates(frame),
      events.extractAgentEventQueries(frame),
      events.isClientConsumableAgentEventFrame(frame),
    ]);
  },
);

const toolCall = { id: '1', name: 'bash', arguments: '{"command":"ls"}', result: { a: 1 }, status: 'completed' };
const question = { question_id: 'i#0', question: '继续？', options: [{ label: '是' }], tool_args: '{"path":"/a"}' };

fuzz(
  'frames from the agent to the phone',
  mutatedJson(
    artifactFrame('t', [textPart('答'), dataPart({ toolCall })], { final: true }),
    artifactFrame('t', [cardPart({ source: 'permission_interrupt', questions: [question] })]),
    artifactFrame('t', [cardPart({ source: 'ask_user_interrupt', questions: [question] })]),
  ),
  (frame) =>
    JSON.stringify(extractOutboundAgentMirror(frame).map((signal) => mobileMirrorToChatStreamEvents(signal, 'c', ''))),
);
