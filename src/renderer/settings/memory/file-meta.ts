/*
 * Builds the line that shows a memory file's size and, if known, its time.
 */
import { formatBytes } from '#shared/lib/format-bytes';
import { formatTime } from '#shared/lib/format-time';
import type { Translate } from './memory-errors.ts';

export function formatFileMeta(file: { fileSize: number; lastModified?: number } | undefined, t: Translate): string {
  if (!file) return '';
  const size = formatBytes(file.fileSize);
  // A missing time becomes NaN and thus an invalid date, which leaves only the size.
  const time = new Date(file.lastModified ?? Number.NaN);
  if (Number.isNaN(time.getTime())) return size;
  return t('memory.fileMeta').replace('{size}', size).replace('{time}', formatTime(time));
}
