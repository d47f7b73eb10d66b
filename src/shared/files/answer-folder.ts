import { formatTimestamp } from '../lib/format-time.ts';

/** The folder with the files of one cloud answer. A tab of another version shows its name, so it says when the turn began. */
export function answerFolder(startedAt: number): string {
  return formatTimestamp(startedAt).slice('2026-'.length).replaceAll(':', '.');
}

/** The versions of a file then have the same path. */
export function withoutAnswerFolder(path: string): string {
  return path.replace(/([\\/])\d\d-\d\d \d\d\.\d\d\.\d\d\1(?=[^\\/]+$)/, '$1');
}
