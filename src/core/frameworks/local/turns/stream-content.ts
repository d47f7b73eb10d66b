import { COMPACTION_EVENT, REASONING_EVENT, TEXT_EVENT } from '#shared/agent/protocol';
import type { ChatBlock } from '#shared/chat/chat';
import type { ResourceCall } from '#shared/chat/events';
import { type Fields, idOf, isFields, itemsOf, textOf } from '#shared/lib/fields';
import { extractCompactStats, extractHistoryToolBlocks } from '../history/history-blocks.ts';
import { diskFullText } from '../link/disk-full.ts';
import { type AgentFailure, type E2aResponseFrame, errorText } from '../link/frames.ts';
import { contentOf, extractBlocks, extractText } from '../records/records.ts';
import type { TurnContent, TurnError } from './turn.ts';

const DEFAULT_ERROR = '生成失败';

const RESOURCE_CALLS = 16;

/**
 * Maps an agent event to visible turn content. Files are handled separately, because they need moderation. Returns
 * undefined for an unknown kind of event.
 */
export function streamContent({ eventType, data }: E2aResponseFrame): TurnContent[] | undefined {
  const text = extractDeltaText(data);
  switch (eventType) {
    case TEXT_EVENT:
      return text ? [{ type: 'delta', text }] : [];
    case REASONING_EVENT:
      return text ? [{ type: 'thinking', delta: text }] : [];
    case COMPACTION_EVENT: {
      const status = data.status === 'compressing' || data.status === 'failed' ? data.status : 'completed';
      return [{ type: 'compaction', mark: { ...extractCompactStats(data), id: idOf(data.id) ?? '', status } }];
    }
    // These have the same format as history records, so they share the parser.
    case 'chat.tool_call':
    case 'chat.tool_result':
      return extractHistoryToolBlocks(toolRecord(eventType, data)).map((block) => {
        const resourceCalls = normalizeResourceCalls(data.resource_calls ?? data.resourceCalls);
        return { ...toolContent(block), ...(resourceCalls.length > 0 && { resourceCalls }) };
      });
    case 'chat.final':
    case 'chat.error':
      return [];
    default:
      return undefined;
  }
}

/** A call's fields are either nested in `tool_call` or are the event data itself. */
function toolRecord(eventType: string, data: Fields): Fields {
  const isFlatCall = eventType === 'chat.tool_call' && !isFields(data.tool_call);
  return { ...data, ...(isFlatCall && { tool_call: data }), event_type: eventType };
}

function toolContent(block: ReturnType<typeof extractHistoryToolBlocks>[number]): TurnContent {
  const toolName = block.toolName ?? 'tool';
  const call = { type: 'tool' as const, toolName, toolCallId: block.toolCallId ?? toolName };
  if (block.type === 'tool_result') {
    const { toolOutput: output, isError, dynamicExpertTeam, expertHandoff } = block;
    return { ...call, phase: 'result', output, isError, dynamicExpertTeam, expertHandoff };
  }
  const { toolInput, displayName } = block;
  return { ...call, phase: 'start', input: toolInput, ...(displayName && { displayName }) };
}

/** Parses the skills and connectors that a tool call used. */
function normalizeResourceCalls(value: unknown): ResourceCall[] {
  return itemsOf(value)
    .map((call) => ({
      resourceType: textOf(call.resource_type ?? call.resourceType) ?? '',
      resourceId: idOf(call.resource_id ?? call.resourceId) ?? '',
      resourceName: textOf(call.resource_name ?? call.resourceName) ?? '',
    }))
    .filter(({ resourceType, resourceId, resourceName }) => resourceType && (resourceId || resourceName))
    .slice(0, RESOURCE_CALLS);
}

function extractDeltaText(data: Fields): string {
  const text = [data.delta, data.text, data.content].find((value) => typeof value === 'string' && value !== '');
  return (text as string | undefined) ?? extractText(data.content);
}

/** The outcome reported by a stream's last frame. `parseStreamOutcome` returns undefined if the stream only paused. */
export type StreamOutcome = TurnError | { type: 'answer'; blocks: ChatBlock[]; text: string };

export function parseStreamOutcome(result: Fields): StreamOutcome | undefined {
  switch (result.event_type) {
    case 'chat.final': {
      const content = contentOf(result);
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
  return turnError(errorText(data.error) ?? textOf(data.error_message), idOf(data.code), textOf(data.message));
}

export function failureEnd({
  message,
  code,
  numericCode,
  frameCode,
  detail,
}: AgentFailure): TurnError | { type: 'aborted' } {
  const isKind = frameCode === 'chat.error' || frameCode === 'error';
  const cause = code ?? (isKind ? undefined : frameCode);
  if (cause?.toLowerCase() === 'cancelled') return { type: 'aborted' };
  return turnError(message ?? frameCode, code ?? numericCode, detail);
}

function turnError(text = DEFAULT_ERROR, errorCode?: string, errorMessage?: string): TurnError {
  const error = diskFullText(`${errorCode} ${text}`) ?? text;
  return { type: 'error', error, ...(errorCode && { errorCode }), ...(errorMessage && { errorMessage }) };
}
