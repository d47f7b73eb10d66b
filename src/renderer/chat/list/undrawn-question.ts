import type { ChatBlock } from '#shared/chat/chat';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { cutText } from '#shared/lib/cut-text';
import { visibleText } from '#shared/lib/visible-text';

const MAX_LENGTH = 100;

/**
 * Lets screen readers find a turn that isn't drawn by the beginning of its question. Going to the heading scrolls there,
 * which draws the turn. These are attributes of the placeholder, because content in it would become part of selections,
 * which are long when a whole task is copied.
 */
export function headingOf(blocks: readonly ChatBlock[]) {
  const texts = blocks.map((block) => (block.type === 'text' ? stripCronScheduleNameSuffix(block.text) : ''));
  const names = blocks.map((block) => (block.type === 'file' ? (block.name ?? '') : ''));
  const beginning = [...texts, ...names].map((text) => cutText(text, MAX_LENGTH).trim()).find(Boolean);
  return beginning ? { role: 'heading', 'aria-level': 3, 'aria-label': visibleText(beginning) } : undefined;
}
