import type { BlockOf, ChatBlock, FileBlock } from '#shared/chat/chat';
import { type Fields, fieldsOf, idOf, isFields, textOf } from '#shared/lib/fields';
import { parseJson, withinDepth } from '#shared/lib/json';

/** Converts agent records to message blocks. Unknown content is skipped instead of throwing. */

const TOOL_RESULT_LENGTH = 500;

/** The agent may put the text into the message and leave the content beside it empty. */
export function contentOf({ content, message }: Fields): unknown {
  const isEmpty = content === '' || (Array.isArray(content) && content.length === 0);
  return isEmpty ? (message ?? content) : (content ?? message);
}

/** Extracts plain text from any form of message content. */
export function extractText(content: unknown): string {
  if (typeof content === 'string') return content;
  if (Array.isArray(content)) return content.map(partText).join('');
  if (!isFields(content)) return '';
  const text = [content.text, content.content, content.message].find((value) => typeof value === 'string');
  return text ?? extractText([content.parts, content.blocks].find(Array.isArray));
}

function partText(part: unknown): string {
  if (typeof part === 'string') return part;
  const { type, text, content } = fieldsOf(part);
  const isText = type === 'text' || type === 'output_text';
  const candidates = isText ? [text, content] : [content, text];
  return candidates.find((value) => typeof value === 'string') ?? '';
}

export function extractBlocks(content: unknown): ChatBlock[] {
  if (typeof content === 'string') return content ? [{ type: 'text', text: content }] : [];
  if (Array.isArray(content)) return content.flatMap(partBlocks);
  if (!isFields(content)) return [];
  const list = [content.parts, content.blocks].find(Array.isArray);
  if (list) return extractBlocks(list);
  const text = content.text ?? content.content ?? content.message;
  return typeof text === 'string' && text.trim() ? [{ type: 'text', text }] : [];
}

function partBlocks(part: unknown): ChatBlock[] {
  if (typeof part === 'string') return extractBlocks(part);
  if (!isFields(part) || typeof part.type !== 'string') return [];
  switch (part.type.toLowerCase().replace(/[_-]/g, '')) {
    case 'text':
    case 'outputtext':
      return textBlock('text', part.text ?? part.content);
    case 'thinking':
    case 'reasoning':
      return textBlock('thinking', part.thinking ?? part.text);
    case 'tooluse':
    case 'toolcall':
      return [toolUseBlock(part)];
    case 'toolresult':
      return [toolResultBlock(part)];
    case 'image': {
      const [url, mimeType] = [textOf(part.url), textOf(part.mimeType)];
      return url ? [{ type: 'image', url, ...(mimeType && { mimeType }) }] : [];
    }
    case 'file': {
      const file = mapChatFileEntry(part);
      return file ? [file] : [];
    }
    default:
      return [];
  }
}

function textBlock(type: 'text' | 'thinking', text: unknown): ChatBlock[] {
  return typeof text === 'string' && text ? [{ type, text }] : [];
}

function toolUseBlock(part: Fields): BlockOf<'tool_use'> {
  const displayName = textOf(part.display_name ?? part.displayName);
  return {
    type: 'tool_use',
    toolName: toolNameOf(part) ?? 'tool',
    toolInput: parseHistoryToolInput(part.input ?? part.arguments ?? {}),
    ...(displayName && { displayName }),
  };
}

function toolResultBlock(part: Fields): BlockOf<'tool_result'> {
  const toolName = toolNameOf(part);
  return {
    type: 'tool_result',
    ...(toolName && { toolName }),
    toolOutput: outputText(part.content ?? part.text ?? part.output ?? '', TOOL_RESULT_LENGTH),
  };
}

function toolNameOf(part: Fields): string | undefined {
  return idOf(part.name ?? part.toolName ?? part.tool_name);
}

/** Returns a string unchanged, and any other value as truncated JSON. */
export function outputText(output: unknown, jsonLength: number): string {
  return typeof output === 'string' ? output : (JSON.stringify(output) ?? '').slice(0, jsonLength);
}

/** Parses tool arguments given as a JSON object or array string. Returns anything else unchanged. */
export function parseHistoryToolInput(value: unknown): unknown {
  if (typeof value !== 'string' || !/^\s*(\{.*\}|\[.*\])\s*$/s.test(value)) return value;
  return withinDepth(parseJson(value)) ?? value;
}

/** Maps a file delivered by the agent, preferring its local path to its download URL. */
export function mapChatFileEntry(entry: unknown): FileBlock | undefined {
  if (!isFields(entry)) return undefined;
  const first = (...values: unknown[]) => values.map(textOf).find(Boolean);
  const path = textOf(entry.path);
  const download = first(entry.download_url, entry.downloadUrl, entry.url);
  const block = {
    name: textOf(entry.name),
    url: path ?? download,
    mimeType: first(entry.mime_type, entry.mimeType),
    artifactId: first(entry.artifact_id, entry.artifactId),
    sourcePath: first(entry.source_path, entry.sourcePath),
    sourceUrl: path && download,
    size: Number(idOf(entry.size)),
  };
  if (!block.name && !block.url) return undefined;
  return { type: 'file', ...Object.fromEntries(Object.entries(block).filter(([, value]) => value)) };
}

/** Smaller timestamps are in seconds: as milliseconds they would be before March 1973. */
const FIRST_MILLIS = 1e11;

/** The agent writes times in seconds; other sources use milliseconds or date strings. */
export function toMillis(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  if (typeof number === 'number' && Number.isFinite(number)) {
    return Math.round(number < FIRST_MILLIS ? number * 1000 : number);
  }
  const date = typeof value === 'string' ? Date.parse(value) : NaN;
  return Number.isNaN(date) ? undefined : date;
}
