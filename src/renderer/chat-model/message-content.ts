import type { ChatBlock, ChatMessage } from '#shared/chat/chat';
import { mediaKey } from './messages.ts';

/** Compares messages by content, because the same answer can arrive under several ids. */

const COMPARED_LENGTH = 2000;
/** Shorter texts are similar only if they are equal. */
const MIN_SIMILAR_LENGTH = 10;

export const stripWhitespace = (text: string) => text.replace(/\s+/g, '');

export function normalizedMessageContent({ blocks }: ChatMessage): string {
  return blocks.map(blockSignature).join('|');
}

function blockSignature(block: ChatBlock): string {
  switch (block.type) {
    case 'text':
    case 'thinking':
      return `${block.type}:${block.text.trim().replace(/\s+/g, ' ')}`;
    case 'tool_use':
      return `tool:${block.toolCallId ?? block.toolName}:${JSON.stringify(block.toolInput ?? null)}`;
    case 'tool_result':
      return `result:${block.toolCallId ?? block.toolName ?? ''}:${JSON.stringify(block.toolOutput)}`;
    default:
      return `${block.type}:${mediaKey(block as { url?: string; name?: string })}`;
  }
}

export function textsSimilar(first: string, second: string): boolean {
  const a = stripWhitespace(first).slice(0, COMPARED_LENGTH);
  const b = stripWhitespace(second).slice(0, COMPARED_LENGTH);
  const shorter = Math.min(a.length, b.length);
  if (shorter < MIN_SIMILAR_LENGTH) return shorter > 0 && a === b;
  return shorter / Math.max(a.length, b.length) >= 0.7 && charMultisetJaccard(a, b) >= 0.85;
}

/** The share of characters that both texts have, ignoring their order. */
export function charMultisetJaccard(a: string, b: string): number {
  const unmatched = new Map<string, number>();
  for (const character of a) unmatched.set(character, (unmatched.get(character) ?? 0) + 1);
  let shared = 0;
  for (const character of b) {
    const left = unmatched.get(character);
    if (!left) continue;
    unmatched.set(character, left - 1);
    shared += 1;
  }
  const union = a.length + b.length - shared;
  return union === 0 ? 0 : shared / union;
}

/** Whether one text begins with the other, ignoring whitespace. */
export function textPrefixCompatible(first: string, second: string): boolean {
  const a = stripWhitespace(first);
  const b = stripWhitespace(second);
  return a !== '' && b !== '' && (a.startsWith(b) || b.startsWith(a));
}

/** Whether both texts can be versions of one answer. */
export function assistantTextsCompatible(a: string, b: string): boolean {
  return textPrefixCompatible(a, b) || textsSimilar(a, b);
}

const FNV_OFFSET_BASIS = 2_166_136_261;
const FNV_PRIME = 16_777_619;
const UNIT_SEPARATOR = 31;

/** A 32-bit FNV-1a hash that identifies a message without a stable id. */
export function hashMessageContent({ role, createdAt, blocks }: ChatMessage): string {
  let hash = FNV_OFFSET_BASIS;
  const feed = (text: string) => {
    for (let index = 0; index < text.length; index += 1) hash = Math.imul(hash ^ text.charCodeAt(index), FNV_PRIME);
    hash = Math.imul(hash ^ UNIT_SEPARATOR, FNV_PRIME);
  };
  feed(`${role}\0${Math.round(createdAt)}\0`);
  for (const block of blocks) {
    const { text, name, url, toolCallId } = block as Partial<Record<'text' | 'name' | 'url' | 'toolCallId', string>>;
    feed(block.type);
    feed(text ?? name ?? url ?? '');
    feed(toolCallId ?? '');
  }
  return (hash >>> 0).toString(36);
}
