import type { Log } from '#core/base';
import type { ConversationReportSink, ReportTurnInput } from '#core/reports';
import { type PhoneTopics, phoneTopicOf } from './scope.ts';

/** Reports a local turn of a conversation that the phone started into the phone's topic, so both show one topic. */
export function wrapConversationReportSink(
  client: ConversationReportSink,
  phone: () => PhoneTopics | undefined,
  log: Pick<Log, 'info'>,
): ConversationReportSink {
  function aligned<T extends ReportTurnInput>(input: T): T {
    const reportConvId = input.reportConvId?.trim() ? undefined : phoneTopicOf(phone(), input.conversationId);
    if (!reportConvId) return input;
    log.info(`[report-conversations] 手机话题对齐 conv_id=${reportConvId} session=${input.conversationId}`);
    return { ...input, reportConvId };
  }

  return {
    beginTurn: (input) => client.beginTurn(aligned(input)),
    expectFinalTurn: (input) => client.expectFinalTurn(aligned(input)),
    forgetFinalTurn: (turn) => client.forgetFinalTurn(turn),
    reportFinalTurn: (input) => client.reportFinalTurn(aligned(input)),
    onThinking: (input) => client.onThinking(input),
    onDelta: (input) => client.onDelta(input),
    onArtifact: (input) => client.onArtifact(input),
    onReference: (input) => client.onReference(input),
    onAskUser: (input) => client.onAskUser(input),
    clearAskUser: (input) => client.clearAskUser(input),
    onAskUserResponse: (input) => client.onAskUserResponse(input),
    updateTitle: (input) => client.updateTitle(input),
    isFormerTitle: (id, title) => client.isFormerTitle(id, title),
    endTurn: (input) => client.endTurn(input),
    activeReportConvIds: () => client.activeReportConvIds(),
    latestInteractionId: (id) => client.latestInteractionId(id),
    rememberLatestInteractionId: (input) => client.rememberLatestInteractionId(input),
    runIdOf: (id, syncInteractionId) => client.runIdOf(id, syncInteractionId),
  };
}
