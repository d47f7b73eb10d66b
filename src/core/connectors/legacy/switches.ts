import { join } from 'node:path';
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { replaceFile } from '../store/durable.ts';
import type { ServiceContext } from './context.ts';
import { readOrEmpty } from './files.ts';

const prefsFile = (context: ServiceContext) => join(context.rootDir, 'connector-prefs.json');

/** The connectors that the user has switched off. A damaged file has none. */
export function readDisabled(context: ServiceContext): Set<string> {
  const { disabled } = fieldsOf(parseJson(readOrEmpty(prefsFile(context))));
  return new Set(Array.isArray(disabled) ? disabled.filter((id) => typeof id === 'string') : []);
}

export function writeEnabled(context: ServiceContext, id: string, enabled: boolean): void {
  const disabled = readDisabled(context);
  if (enabled) disabled.delete(id);
  else disabled.add(id);
  replaceFile(prefsFile(context), JSON.stringify({ disabled: [...disabled].sort() }, null, 2));
}

export function enableAfterConnect(context: ServiceContext, id: string): void {
  if (readDisabled(context).has(id)) writeEnabled(context, id, true);
}
