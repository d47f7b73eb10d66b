/*
 * Translates what the agent sends during a turn into what the chat shows. Stream frames become
 * pieces of content, where an empty list means that there is nothing to show. Final and error
 * frames become the end of the turn, and failures of the request become either an error or an
 * abort. All errors are built in one place, so they share a default text and leave out empty
 * details.
 */
import type { ChatBlock } from '#shared/chat';
import { textOf, type AgentFailure, type E2aResponseFrame, type Fields } from './frames.ts';
import { extractHistoryFileBlocks, extractHistoryToolBlocks } from './history-blocks.ts';
import { extractBlocks, extractText } from './records.ts';
import type { TurnContent, TurnError } from './turn.ts';

const DEFAULT_ERROR = '生成失败';

/** What the user sees of an event of the agent; other events show nothing. */
export function streamContent({ eventType, data }: E2aResponseFrame): TurnContent[] {
  const text = extractDeltaText(data);
  switch (eventType) {
    case 'chat.delta':
      return text ? [{ type: 'delta', text }] : [];
    case 'chat.reasoning':
      return text ? [{ type: 'thinking', delta: text }] : [];
    // These come in the form in which history returns them, and read the same in both places.
    case 'chat.tool_call':
    case 'chat.tool_result':
      // One event can hold several tool blocks, and each becomes its own piece of content.
      return extractHistoryToolBlocks({ ...data, event_type: eventType }).map(toolContent);
    case 'chat.file':
      return extractHistoryFileBlocks({ ...data, event_type: eventType }).map((block) => ({ type: 'file', block }));
    default:
      return [];
  }
}

function toolContent(block: ReturnType<typeof extractHistoryToolBlocks>[number]): TurnContent {
  const toolName = block.toolName ?? 'tool';
  // Without a call id the tool name stands in, so the start and the result of a named tool still
  // carry the same id. Two such calls of one tool can't be told apart.
  const call = { type: 'tool' as const, toolName, toolCallId: block.toolCallId ?? toolName };
  if (block.type === 'tool_result') {
    return { ...call, phase: 'result', output: block.toolOutput, ...(block.isError && { isError: true }) };
  }
  const { toolInput, displayName } = block;
  return { ...call, phase: 'start', input: toolInput, ...(displayName && { displayName }) };
}

function extractDeltaText(data: Fields): string {
  // Empty strings are skipped, so an empty `delta` with the text `Hi` gives `Hi`. If none of the
  // three is a non-empty string, `content` may still hold text in a structured form.
  const text = [data.delta, data.text, data.content].find((value) => typeof value === 'string' && value !== '');
  return (text as string | undefined) ?? extractText(data.content);
}

/** How a turn ended in the words of its last frame; nothing when the stream only pauses. */
export type StatedEnd = TurnError | { type: 'answer'; blocks: ChatBlock[]; text: string };

export function statedEnd(result: Fields): StatedEnd | undefined {
  switch (result.event_type) {
    case 'chat.final': {
      // Only null or undefined gives way to `message`; an empty `content` is kept as an empty
      // answer.
      const content = result.content ?? result.message;
      return { type: 'answer', blocks: extractBlocks(content), text: extractText(content) };
    }
    case 'chat.error':
    case 'error':
      return reportedError(result);
    default:
      return undefined;
  }
}

export function reportedError(data: Fields): TurnError {
  // `message` is only a detail here. A frame with nothing but a message gets the default error
  // text, with that message beside it.
  return turnError(textOf(data.error) ?? textOf(data.error_message), textOf(data.code), textOf(data.message));
}

export function failureEnd({ message, code, frameCode, detail }: AgentFailure): TurnError | { type: 'aborted' } {
  // These two codes only say that the frame is an error, not why, so they can't serve as the
  // cause.
  const isKind = frameCode === 'chat.error' || frameCode === 'error';
  const cause = code ?? (isKind ? undefined : frameCode);
  // The case is ignored, and the frame's code counts only when `code` is absent. A failure with
  // just the frame code `CANCELLED` therefore ends as aborted, not as an error.
  if (cause?.toLowerCase() === 'cancelled') return { type: 'aborted' };
  // The frame code may replace a missing message as the text, but it is never reported as the
  // error code.
  return turnError(message ?? frameCode, code, detail);
}

function turnError(error = DEFAULT_ERROR, errorCode?: string, errorMessage?: string): TurnError {
  return { type: 'error', error, ...(errorCode && { errorCode }), ...(errorMessage && { errorMessage }) };
}
