import { join } from 'node:path';
import { textOf } from '#shared/lib/fields';
import { KeyedFile } from './keyed-file.ts';

/** The workspace of each conversation, by conversation. */
export type CronSessionBindingStore = KeyedFile<string>;

export function openCronSessionBindings(folder: string): CronSessionBindingStore {
  return new KeyedFile(join(folder, 'cron-session-workspaces.json'), { parse: textOf });
}
