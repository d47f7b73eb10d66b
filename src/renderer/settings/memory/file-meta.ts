import { formatBytes } from '#shared/lib/format-bytes';
import type { Translate } from './memory-errors.ts';

export function formatFileMeta(file: { fileSize: number; lastModified?: number } | undefined, t: Translate): string {
  if (!file) return '';
  const size = formatBytes(file.fileSize);
  const date = new Date(file.lastModified ?? Number.NaN);
  if (Number.isNaN(date.getTime())) return size;
  const [month, day, hours, minutes] = [date.getMonth() + 1, date.getDate(), date.getHours(), date.getMinutes()].map(
    (part) => String(part).padStart(2, '0'),
  );
  const time = `${date.getFullYear()}-${month}-${day} ${hours}:${minutes}`;
  return t('memory.fileMeta').replace('{size}', size).replace('{time}', time);
}
