/*
 * Rebuilds the content of a final report from a stored interaction row. Text, thinking and
 * references come from the row's display slice, and the artifacts from its file blocks.
 */
import { extractDisplayStreamingSlice } from '../interactions/directives.ts';
import { extensionOf } from '../interactions/file-names.ts';
import { extractSyncTopicFileBlocks } from '../interactions/files.ts';
import type { SyncInteractionRow } from '../topics/types.ts';
import { isReportImageArtifact } from './labels.ts';
import type { ReportFinalTurnInput } from './types.ts';

/** Reads back what the cloud has of an answer, for a report that would otherwise replace it. */
export function storedAnswerOf(
  interaction: SyncInteractionRow,
): Pick<ReportFinalTurnInput, 'text' | 'thinking' | 'references' | 'artifacts'> {
  // The text falls back to the response content only if the slice or its streaming text is null or
  // undefined, so an empty streaming text is kept.
  const slice = extractDisplayStreamingSlice(interaction);
  return {
    text: slice?.streamingText ?? interaction.response?.content,
    thinking: slice?.reasoningText,
    references: slice?.references,
    artifacts: extractSyncTopicFileBlocks(interaction).map(({ name = 'file', mimeType, url = '', fileId }) => {
      const kind = isReportImageArtifact(name, mimeType) ? 'image' : 'file';
      return { kind, name, url, taskId: fileId, fileType: extensionOf(name) };
    }),
  };
}
