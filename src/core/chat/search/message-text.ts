import type { ChatMessage } from '#shared/chat/chat';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { readableText } from '#shared/markdown/readable-text';
import { type SearchTextEntry, foldSpaces } from './hits.ts';

/** Separates the blocks of an answer. Each is Markdown of its own. */
const BLOCK_END = '\0';
/** Stands before the name of each file of an answer. Names are no Markdown. */
const FILE_NAME = '\x01';
/** The page shows characters for these that the Markdown doesn't have, or a keyword may have other digits. */
const ENCODED = /&|%[\da-f]{2}|xn--|[²³¹\u2070-\u2089０-９]/i;

/** Returns nothing for a message that the user doesn't see. */
export function toEntry(message: ChatMessage, allowsTransient: boolean): SearchTextEntry | undefined {
  const { id, role, createdAt, blocks, memberName, riskRejected, transient } = message;
  if (memberName || riskRejected || (transient && !allowsTransient)) return undefined;
  const texts = blocks.flatMap((block) => (block.type === 'text' && !block.trace ? block.text : []));
  const files = blocks.filter((block) => block.type === 'file');
  const names = new Set(files.map(({ name, url = '' }) => name || fileNameFromPath(url)));
  if (role === 'user') {
    const question = stripCronScheduleNameSuffix(texts.join('\n'));
    return { id, role, createdAt, text: foldSpaces([...namesBeside(question, names), question].join('\n')) };
  }
  const text = [texts.join(BLOCK_END), ...names].join(FILE_NAME);
  const entry = { id, role, createdAt, text, isMarkdown: true };
  if (ENCODED.test(entry.text)) makeReadable(entry);
  return entry;
}

/** Replaces the Markdown of an answer by what the user reads. */
export function makeReadable(entry: SearchTextEntry): void {
  const [markdown = '', ...names] = entry.text.split(FILE_NAME);
  const answer = markdown.split(BLOCK_END).map(readableText).join('\n');
  entry.text = foldSpaces([answer, ...namesBeside(answer, names)].join('\n'));
  entry.isMarkdown = false;
}

/** The page shows the files that the text doesn't name beside it. */
const namesBeside = (text: string, names: Iterable<string>) => [...names].filter((name) => !text.includes(name));
