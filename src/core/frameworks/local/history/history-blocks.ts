/*
 * Turns raw history records of the agent into the blocks that a chat shows. An answer record is
 * read as a compaction notice, as reasoning or as text with tool activity, in that order of
 * precedence, and secrets are masked as the last step. Tool blocks can also be extracted on their
 * own, still unmasked, and files are read separately. Records name and nest the same value in
 * several ways, so most readers take the first candidate that isn't null or undefined.
 */
import { CANCELLED_TOOL_RESULT, REASONING_EVENT } from '#shared/agent/protocol';
import type { BlockOf, ChatBlock, CompactStats, FileBlock } from '#shared/chat/chat';
import { defined, type Fields, fieldsOf, idOf, isFields, textOf } from '#shared/lib/fields';
import { parseExpertToolResult } from '../experts/expert-results.ts';
import {
  contentOf,
  extractBlocks,
  extractText,
  mapChatFileEntry,
  outputText,
  parseHistoryToolInput,
  toMillis,
} from '../records/records.ts';
import { redactSensitiveToolArgs, redactSensitiveToolText } from '../records/redaction.ts';
import { toolOutputLooksFailed, toolPayloadLooksFailed } from '../records/tool-failures.ts';

const TOOL_RESULT_LENGTH = 2_000;
export const STOPPED_TOOL_TEXT = '工具执行已停止';

/** Converts one answer record to blocks, excluding files. */
export function recordBlocks(record: Fields): ChatBlock[] {
  const content = contentOf(record);
  // Compaction wins over everything else in the record, whose own content is dropped in favour of
  // a fixed text.
  if (isFields(record.compact_metadata)) {
    return [{ type: 'text', text: '上下文已压缩', trace: 'compact', compactStats: extractCompactStats(record) }];
  }
  if (record.event_type === REASONING_EVENT) {
    const text = extractText(content);
    // Blank reasoning gives no block, but other reasoning keeps its surrounding whitespace.
    return text.trim() ? [{ type: 'thinking', text }] : [];
  }
  const tools = extractHistoryToolBlocks(record);
  // The content of a result record is the tool's output. That of a call is what the agent said before the call.
  if (tools.some((block) => block.type === 'tool_result')) return tools.map(withoutSecrets);
  return [...extractBlocks(content).map(withoutLeadingBreaks), ...tools].map(withoutSecrets);
}

/**
 * Returns a copy with masked tool input or output, and passes other kinds of block through.
 */
function withoutSecrets(block: ChatBlock): ChatBlock {
  if (block.type === 'tool_use') return { ...block, toolInput: redactSensitiveToolArgs(block.toolInput) };
  return block.type === 'tool_result' ? { ...block, toolOutput: redactSensitiveToolText(block.toolOutput) } : block;
}

/** The agent separates streamed paragraphs with blank lines, which are redundant between blocks. */
function withoutLeadingBreaks(block: ChatBlock): ChatBlock {
  // Removes only line breaks, so "\n\n  a" keeps its indentation and becomes "  a".
  return block.type === 'text' ? { ...block, text: block.text.replace(/^\n+/, '') } : block;
}

/** Returns the tool call, the tool result or both from a record, with their secrets. */
export function extractHistoryToolBlocks(record: Fields): (BlockOf<'tool_use'> | BlockOf<'tool_result'>)[] {
  const isCall = record.event_type === 'chat.tool_call';
  // The mere presence of a `result` key marks a result, even if its value is null, unless the
  // record is declared a call. An undeclared record with both `tool_call` and `result` gives two
  // blocks, the call first.
  const isResult = record.event_type === 'chat.tool_result' || (!isCall && 'result' in record);
  return [
    ...(isCall || isFields(record.tool_call) ? [toolUseBlock(record)] : []),
    ...(isResult ? [toolResultBlock(record)] : []),
  ];
}

function toolUseBlock(record: Fields): BlockOf<'tool_use'> {
  const call = fieldsOf(record.tool_call);
  // The nested call takes precedence over the record here, whereas `toolResultBlock` asks the
  // record first.
  const toolCallId = textOf(call.tool_call_id ?? call.tool_id ?? record.tool_call_id);
  const displayName = textOf(call.display_name ?? record.display_name);
  // The optional fields are left out when empty rather than set to undefined.
  return {
    type: 'tool_use',
    toolName: idOf(call.name ?? call.tool_name ?? record.tool_name) ?? 'tool',
    toolInput: parseHistoryToolInput(call.arguments ?? call.args ?? call.input ?? {}),
    ...(toolCallId && { toolCallId }),
    ...(displayName && { displayName }),
  };
}

function toolResultBlock(record: Fields): BlockOf<'tool_result'> {
  const call = fieldsOf(record.tool_call);
  const nested = fieldsOf(record.tool_result);
  const toolCallId = textOf(record.tool_call_id ?? nested.tool_call_id ?? call.tool_call_id ?? call.tool_id);
  const toolName = idOf(record.tool_name ?? nested.tool_name ?? call.name ?? call.tool_name) ?? 'tool';
  // `??` keeps an empty string, 0 or false as real output; only null and undefined move on to the
  // next place.
  const raw = record.result ?? record.tool_output ?? nested.result ?? '';
  const isCancelled = raw === CANCELLED_TOOL_RESULT;
  const toolOutput = isCancelled ? STOPPED_TOOL_TEXT : outputText(raw, TOOL_RESULT_LENGTH);
  // A check that returns undefined leaves the decision to the next one, while false settles it. So
  // the output text is judged only if neither the record nor its nested result says anything.
  const hasFailed =
    isCancelled || (toolPayloadLooksFailed(record) ?? toolPayloadLooksFailed(nested) ?? toolOutputLooksFailed(raw));
  // The expert fields are spread last, so they override those above where both are set.
  return {
    type: 'tool_result',
    toolName,
    ...(toolCallId && { toolCallId }),
    toolOutput,
    ...(hasFailed && { isError: true, toolStatus: 'failed' }),
    ...parseExpertToolResult(toolName, record, toMillis(record.timestamp ?? record.createdAt)),
  };
}

export function extractCompactStats(record: Fields): CompactStats {
  const metadata = fieldsOf(record.compact_metadata);
  const before = fieldsOf(metadata.before);
  const after = fieldsOf(metadata.after);
  // The nested numbers win over the flat totals: with `before.tokens` 900 and `raw_total_tokens`
  // 1000, `beforeTokens` is 900.
  return defined<CompactStats>({
    beforeTokens: firstNumber(before.tokens, metadata.raw_total_tokens),
    afterTokens: firstNumber(after.tokens, metadata.total_tokens),
    savedPercent: firstNumber(fieldsOf(metadata.saved).percent),
    contextPercent: firstNumber(after.context_percent),
    memberName: textOf(metadata.member_name),
  });
}

/**
 * Doesn't convert strings, and accepts zero: of undefined, '12' and 0 it returns 0.
 */
function firstNumber(...values: unknown[]): number | undefined {
  return values.find((value): value is number => Number.isFinite(value));
}

export function extractHistoryFileBlocks(record: Fields): FileBlock[] {
  if (record.event_type !== 'chat.file') return [];
  const payload = fieldsOf(record.payload);
  // Looks in the payload's delta, then the payload, then the record itself.
  const files = fieldsOf(payload.delta).files ?? payload.files ?? record.files;
  // Anything but an array counts as no files, and entries that can't be mapped are dropped.
  return (Array.isArray(files) ? files : []).flatMap((entry) => mapChatFileEntry(entry) ?? []);
}
