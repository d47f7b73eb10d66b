import { join } from 'node:path';
import { StateFile } from '#core/base';
import { isFields } from '#shared/lib/fields';
import type { ServiceContext } from './context.ts';

/** The connectors that the user has switched off. */
const FORMAT = {
  initial: (): ReadonlySet<string> => new Set(),
  parse(json: unknown): ReadonlySet<string> | undefined {
    if (!isFields(json)) return undefined;
    const { disabled } = json;
    return new Set(Array.isArray(disabled) ? disabled.filter((id) => typeof id === 'string') : []);
  },
  serialize: (disabled: ReadonlySet<string>) => JSON.stringify({ disabled: [...disabled].sort() }, null, 2),
};

const open = ({ rootDir, log }: ServiceContext) =>
  new StateFile(join(rootDir, 'connector-prefs.json'), FORMAT, { log });

export function readDisabled(context: ServiceContext): Promise<ReadonlySet<string>> {
  return open(context).read();
}

export async function writeEnabled(context: ServiceContext, id: string, enabled: boolean): Promise<void> {
  await open(context).change((stored) => {
    if (stored.has(id) === !enabled) return stored;
    const disabled = new Set(stored);
    if (enabled) disabled.delete(id);
    else disabled.add(id);
    return disabled;
  });
}

/** Never rejects: the connector is connected, whatever its switch says. */
export async function enableAfterConnect(context: ServiceContext, id: string): Promise<void> {
  await writeEnabled(context, id, true).catch(() => undefined);
}
