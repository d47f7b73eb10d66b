import { join } from 'node:path';
import { type Log, StateFile, recordsFormat } from '#core/base';
import { textOf } from '#shared/lib/fields';

/** Maps conversation ids to workspace ids. */
export type CronSessionBindingStore = StateFile<ReadonlyMap<string, string>>;

export function openCronSessionBindings(
  folder: string,
  log: Pick<Log, 'warn'>,
  onRecovered?: () => void,
): CronSessionBindingStore {
  const format = recordsFormat({ parse: textOf });
  return new StateFile(join(folder, 'cron-session-workspaces.json'), format, { log, onRecovered });
}
