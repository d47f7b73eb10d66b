import type { ChatMessage } from '#shared/chat/chat';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { readableText } from '#shared/markdown/readable-text';
import { type SearchTextEntry, foldSpaces } from './hits.ts';

/** Separates the blocks of an answer. Each is Markdown of its own. */
const BLOCK_END = '\0';
/** The page shows characters for these that the Markdown doesn't have, or a keyword may have other digits. */
const ENCODED = /&|%[\da-f]{2}|xn--|[²³¹\u2070-\u2089０-９]/i;

/** Returns nothing for a message that the user doesn't see. */
export function toEntry(message: ChatMessage, allowsTransient: boolean): SearchTextEntry | undefined {
  const { id, role, createdAt, blocks, memberName, riskRejected, transient } = message;
  if (memberName || riskRejected || (transient && !allowsTransient)) return undefined;
  const texts = blocks.flatMap((block) => (block.type === 'text' && !block.trace ? block.text : []));
  // The page shows the other files beside the text.
  const names = blocks.flatMap((block) => (block.type === 'file' && block.name) || []);
  const files = new Set(names.filter((name) => !texts.some((text) => text.includes(name))));
  if (role === 'user') {
    const question = stripCronScheduleNameSuffix(texts.join('\n'));
    return { id, role, createdAt, text: foldSpaces([...files, question].join('\n')) };
  }
  const entry = { id, role, createdAt, text: [...texts, ...files].join(BLOCK_END), isMarkdown: true };
  if (ENCODED.test(entry.text)) makeReadable(entry);
  return entry;
}

/** Replaces the Markdown of an answer by what the user reads. */
export function makeReadable(entry: SearchTextEntry): void {
  entry.text = foldSpaces(entry.text.split(BLOCK_END).map(readableText).join('\n'));
  entry.isMarkdown = false;
}
