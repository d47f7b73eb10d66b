export {
  buildAssistantBlocksFromStream,
  buildLegacyAssistantBlocks,
  hasMeaningfulSyncTopicInteraction,
  previewFromInteraction,
} from './interactions/assistant-blocks.ts';
export {
  cloudInteractionRoundCost,
  extractDisplayStreamingSlice,
  extractStreamingReferenceItems,
  extractSyncTopicInvokeRsp,
  isInteractionEnded,
  upsertReferences,
  type DisplayStreamingSlice,
  type RemoteAnswer,
} from './interactions/directives.ts';
export { mimeTypeOfName, nameOfUrl } from './interactions/file-names.ts';
export {
  extractSyncTopicFileBlocks,
  extractSyncTopicQueryAttachments,
  upsertFileBlocks,
} from './interactions/files.ts';
export {
  parseConsumedPoints,
  parseDeletedInteractions,
  parseInteractionRow,
  readInteractionFields,
  timeOf,
} from './interactions/rows.ts';
export { mergeSyncTopicStreamState, streamStateFromBlocks, type SyncStreamState } from './interactions/stream-state.ts';
export type * from './topics/types.ts';
export type * from './turns/types.ts';
export { createReports } from './create-reports.ts';
export type { ConversationReportClient } from './report-client.ts';
export { buildReportAskUserAnswers, matchAnswersToQuestions, parseReportAskUserQuestions } from './turns/ask-user.ts';
export { createAskUserId, createSyncInteractionId } from './turns/turn-state.ts';
export { isReportImageArtifact, resolveConversationReportTitle } from './turns/labels.ts';
