import { join } from 'node:path';
import { textOf } from '#shared/lib/fields';
import { KeyedFile } from './keyed-file.ts';

/** Maps conversation ids to workspace ids. */
export type CronSessionBindingStore = KeyedFile<string>;

export function openCronSessionBindings(folder: string): CronSessionBindingStore {
  return new KeyedFile(join(folder, 'cron-session-workspaces.json'), { parse: textOf });
}
