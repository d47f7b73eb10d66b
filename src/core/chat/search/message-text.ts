import type { ChatMessage } from '#shared/chat/chat';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { readableText } from '#shared/markdown/readable-text';
import { foldSpaces } from './hits.ts';

/** Returns what the user reads of a message, without the marks of an answer's Markdown. */
export function searchableMessageText(message: ChatMessage, allowsTransient: boolean): string {
  const { role, blocks, memberName, riskRejected, transient } = message;
  if (memberName || riskRejected || (transient && !allowsTransient)) return '';
  const texts = blocks.flatMap((block) => (block.type === 'text' && !block.trace ? block.text : []));
  return foldSpaces(
    role === 'user' ? stripCronScheduleNameSuffix(texts.join('\n')) : texts.map(readableText).join('\n'),
  );
}
