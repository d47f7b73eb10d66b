import type { BlockOf, ChatBlock, ChatMessage } from '#shared/chat/chat';

export const WARNING_SIGN = '\u26A0\uFE0F';

/** Returns all text of a message. Assistant blocks become separate paragraphs; user blocks are joined directly. */
export function textFromMessage(message: ChatMessage): string {
  return joinTexts(message.role, message.blocks);
}

/** Returns the message's text without trace blocks (warnings, errors and compaction notices). */
export function answerText(message: ChatMessage): string {
  return joinTexts(
    message.role,
    message.blocks.filter((block) => block.type === 'text' && !block.trace),
  );
}

function joinTexts(role: ChatMessage['role'], blocks: readonly ChatBlock[]): string {
  const texts = blocks.flatMap((block) => (block.type === 'text' && isNonBlank(block.text) ? [block.text] : []));
  if (role === 'user') return texts.join('');
  return texts.reduce((joined, text) => joined + (joined && !text.startsWith('\n') ? '\n\n' : '') + text, '');
}

export function isWarningTraceBlock(block: ChatBlock): block is BlockOf<'text'> {
  return block.type === 'text' && block.trace === 'warning';
}

export function isErrorTraceBlock(block: ChatBlock): block is BlockOf<'text'> {
  return block.type === 'text' && block.trace === 'error';
}

export function messageHasVisibleBlocks(message: ChatMessage): boolean {
  return message.role === 'user' || !!message.handoffPrevious || message.blocks.some(isVisibleBlock);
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

export function mediaKeys(messages: readonly ChatMessage[]): string[] {
  return messages.flatMap((message) =>
    message.blocks.flatMap((block) => (block.type === 'file' || block.type === 'image' ? mediaKey(block) || [] : [])),
  );
}

/** The distinct files of the messages, for the log. */
export function artifactFileLabels(messages: readonly ChatMessage[]): string[] {
  const files = messages.flatMap(({ blocks }) => blocks.filter((block) => block.type === 'file'));
  return [...new Set(files.map(mediaKey))].filter(Boolean);
}

/** Identifies a file or image by its URL, or else by its name. */
export function mediaKey({ url, name }: { url?: string; name?: string }): string {
  return (url || name || '').trim();
}

/** Splits the list before each user message. */
export function splitTurns(messages: readonly ChatMessage[]): ChatMessage[][] {
  const turns: ChatMessage[][] = [];
  for (const message of messages) {
    if (message.role === 'user' || turns.length === 0) turns.push([message]);
    else turns.at(-1)!.push(message);
  }
  return turns;
}

export function isNonBlank(text: string | undefined): text is string {
  return text !== undefined && /\S/.test(text);
}

/** The renderer timestamps a user message slightly earlier than the agent does. */
const SAME_MOMENT_MS = 2000;

const COMPARED_FIELDS = [
  'outcome',
  'transient',
  'riskRejected',
  'stopRequest',
  'runningElsewhereAt',
  'syncInteractionId',
  'syncCompletedAt',
  'expertId',
  'expertNone',
  'handoffPhase',
] as const;

/** Whether two messages render the same and sort to the same position. */
export function sameMessage(a: ChatMessage, b: ChatMessage): boolean {
  return (
    a === b ||
    (a.id === b.id &&
      a.role === b.role &&
      COMPARED_FIELDS.every((field) => a[field] === b[field]) &&
      a.references?.length === b.references?.length &&
      JSON.stringify(a.handoffPrevious) === JSON.stringify(b.handoffPrevious) &&
      Math.abs(a.createdAt - b.createdAt) < SAME_MOMENT_MS &&
      a.blocks.length === b.blocks.length &&
      a.blocks.every((block, index) => sameBlock(block, b.blocks[index]!)))
  );
}

function sameBlock(a: ChatBlock, b: ChatBlock): boolean {
  if ((a.type === 'text' || a.type === 'thinking') && a.type === b.type) return a.text === b.text;
  if (a.type === 'file' && b.type === 'file')
    return mediaKey(a) === mediaKey(b) && a.isError === b.isError && a.fileError === b.fileError;
  if (a.type === 'image' && b.type === 'image') return mediaKey(a) === mediaKey(b);
  return a.type === b.type;
}
