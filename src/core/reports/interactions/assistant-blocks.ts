/*
 * Turns an interaction into what a chat shows: a list of answer blocks and a short preview. A
 * streamed turn is built from its accumulated stream state, and one without a stream from the
 * stored response. Neither builder returns an empty list: a failed turn without text gets a
 * general error text, and a turn with nothing to show gets one empty text block.
 */
import { UNKNOWN_FAILURE_TEXT } from '#shared/chat/answer-parts';
import type { ChatBlock } from '#shared/chat/chat';
import { defined, fieldsOf, idOf, stringOf, textOf } from '#shared/lib/fields';
import type { SyncInteractionRow } from '../topics/types.ts';
import { extractDisplayStreamingSlice, isInteractionEnded } from './directives.ts';
import { extractSyncTopicFileBlocks, extractSyncTopicQueryAttachments } from './files.ts';
import type { SyncStreamState } from './stream-state.ts';

const PREVIEW_LENGTH = 80;

const textBlock = (text: string, failed: boolean): ChatBlock => ({
  type: 'text',
  text,
  ...(failed && { isError: true }),
});

/** A running turn that holds nothing but the topic's title is only a placeholder. */
export function hasMeaningfulSyncTopicInteraction(
  interaction: SyncInteractionRow | undefined,
  { topicTitle }: { topicTitle?: string } = {},
): boolean {
  if (!interaction) return false;
  // An ended turn counts even if it is empty, since only a running one can be a placeholder.
  if (isInteractionEnded(interaction)) return true;
  if (textOf(interaction.response?.content) || interaction.response?.tool_calls?.length) return true;
  if (extractSyncTopicQueryAttachments(interaction).length > 0) return true;
  if (extractSyncTopicFileBlocks(interaction).length > 0) return true;
  const slice = extractDisplayStreamingSlice(interaction);
  if (textOf(slice?.streamingText) || textOf(slice?.reasoningText) || slice?.references.length) return true;
  const query = textOf(interaction.query?.content);
  // With the title "Plan", a query "Plan" gives false and "Plan B" gives true.
  return query !== undefined && query !== textOf(topicTitle);
}

export function buildAssistantBlocksFromStream(state: SyncStreamState, failed: boolean): ChatBlock[] {
  const { timeline, thinking, output, references } = state;
  const blocks: ChatBlock[] = [];
  // The order of the pushes is the order of display: timeline, thinking, answer or error, then
  // references.
  if (timeline?.length) blocks.push({ type: 'timeline', timeline });
  if (thinking.trim()) blocks.push({ type: 'thinking', text: thinking });
  // A failed turn that has output keeps it and marks it as an error; the general error text only
  // stands in for missing output.
  if (output.trim()) blocks.push(textBlock(output, failed));
  else if (failed) blocks.push(textBlock(UNKNOWN_FAILURE_TEXT, true));
  else if (blocks.length === 0 && references.length === 0) blocks.push(textBlock('', false));
  for (const { url, title, source } of references) {
    blocks.push(defined({ type: 'reference', url, name: title, toolName: source }));
  }
  return blocks;
}

/** For an interaction without a streaming directive. */
export function buildLegacyAssistantBlocks({ response }: SyncInteractionRow, failed: boolean): ChatBlock[] {
  const content = response?.content ?? '';
  const blocks = content.trim() ? [textBlock(content, failed)] : [];
  for (const call of (response?.tool_calls ?? []).map(fieldsOf)) {
    // The tool's name and input can come under several member names, and the first usable one
    // wins.
    const toolName = idOf(call.name) ?? idOf(call.tool_name) ?? 'tool';
    const toolInput = call.arguments ?? call.args ?? call.input ?? {};
    blocks.push(defined({ type: 'tool_use', toolName, toolInput, toolCallId: stringOf(call.id) }));
  }
  // The error comes after the tool calls, so a failed turn still shows what it ran. If there is
  // content, the first block already carries the error flag.
  if (failed && !content.trim()) blocks.push(textBlock(UNKNOWN_FAILURE_TEXT, true));
  return blocks.length > 0 ? blocks : [textBlock('', false)];
}

/**
 * Prefers the streamed output, then the stored answer, and falls back to the question while there
 * is no answer yet.
 */
export function previewFromInteraction(interaction: SyncInteractionRow, state?: SyncStreamState): string {
  const text = textOf(state?.output) ?? textOf(interaction.response?.content) ?? textOf(interaction.query?.content);
  return text?.slice(0, PREVIEW_LENGTH) ?? '';
}
