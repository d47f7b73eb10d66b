import type { BlockOf, ChatBlock, ChatMessage } from '#shared/chat';

export const WARNING_SIGN = '\u26A0\uFE0F';

/** All text of a message; the paragraphs of an answer stay apart, the pieces around a user's chips don't. */
export function textFromMessage(message: ChatMessage): string {
  return joinedText(message, () => true);
}

/** What the message says itself, without notes about the course of the turn. */
export function messageNonWarningText(message: ChatMessage): string {
  return joinedText(message, (block) => block.trace !== 'warning' && block.trace !== 'compact');
}

function joinedText(message: ChatMessage, accepts: (block: BlockOf<'text'>) => boolean): string {
  const texts = message.blocks.flatMap((block) => (block.type === 'text' && accepts(block) ? [block.text] : []));
  return texts.join(message.role === 'user' ? '' : '\n\n');
}

export function isWarningTraceBlock(block: ChatBlock): block is BlockOf<'text'> {
  return block.type === 'text' && block.trace === 'warning';
}

export function isErrorTraceBlock(block: ChatBlock): block is BlockOf<'text'> {
  return block.type === 'text' && block.trace === 'error';
}

/** Whether a turn has anything to draw for the message. */
export function messageHasVisibleBlocks(message: ChatMessage): boolean {
  return message.role === 'user' || message.blocks.some(isVisibleBlock);
}

function isVisibleBlock(block: ChatBlock): boolean {
  switch (block.type) {
    case 'text':
      return block.trace === 'compact' || isNonBlank(block.text);
    case 'thinking':
      return isNonBlank(block.text);
    case 'tool_use':
    case 'tool_result':
      return true;
    case 'file':
    case 'image':
      return mediaKey(block) !== '';
    default:
      return false;
  }
}

/** Where the file or image is, else what it is called. */
export function mediaKey(block: BlockOf<'file' | 'image'>): string {
  return (block.url || (block.type === 'file' && block.name) || '').trim();
}

export function isNonBlank(text: string | undefined): text is string {
  return text !== undefined && /\S/.test(text);
}
