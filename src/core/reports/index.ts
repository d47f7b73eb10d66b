export {
  buildAssistantBlocksFromStream,
  buildLegacyAssistantBlocks,
  hasMeaningfulSyncTopicInteraction,
  previewFromInteraction,
} from './interactions/assistant-blocks.ts';
export {
  cloudInteractionRoundCost,
  extractDisplayStreamingSlice,
  extractSyncTopicInvokeRsp,
  hasWholeAnswer,
  isInteractionEnded,
  type RemoteAnswer,
} from './interactions/directives.ts';
export { nameOfUrl } from './interactions/file-names.ts';
export { extractSyncTopicFileBlocks, extractSyncTopicQueryAttachments } from './interactions/files.ts';
export { parseDeletedInteractions, readInteractionFields, timeOf } from './interactions/rows.ts';
export { mergeSyncTopicStreamState, streamStateFromBlocks } from './interactions/stream-state.ts';
export type * from './topics/types.ts';
export type * from './turns/types.ts';
export { createReports } from './create-reports.ts';
export { buildReportAskUserAnswers, parseReportAskUserQuestions } from './turns/ask-user.ts';
export { createAskUserId } from './turns/turn-state.ts';
export { isReportImageArtifact, resolveConversationReportTitle } from './turns/labels.ts';
