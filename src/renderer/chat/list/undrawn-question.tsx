import type { ChatBlock } from '#shared/chat/chat';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { cutText } from '#shared/lib/cut-text';
import { visibleText } from '#shared/lib/visible-text';

const MAX_LENGTH = 100;

/**
 * The beginning of a turn's question, for screen readers. Going to the heading scrolls there, which draws the turn. There
 * may be hundreds of them, so none costs more than a short line of text, however long the question is. The style sheet
 * generates that text: on the page, it would become part of selections, which are long when a whole task is copied.
 */
export function UndrawnQuestion({ blocks }: { blocks: readonly ChatBlock[] }) {
  const texts = blocks.map((block) => (block.type === 'text' ? stripCronScheduleNameSuffix(block.text) : ''));
  const names = blocks.map((block) => (block.type === 'file' ? (block.name ?? '') : ''));
  const beginning = [...texts, ...names].map((text) => cutText(text, MAX_LENGTH).trim()).find(Boolean);
  return beginning && <h3 className="visually-hidden" aria-label={visibleText(beginning)} />;
}
