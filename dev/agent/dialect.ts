import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Dialect, toDialect } from '../dialect.ts';

/** A file among the packaged resources, because the app passes only known environment variables to the agent. */
export const DIALECT_FILE = 'dialect.txt';

export function readDialect(packagedResources: string): Dialect {
  const path = join(packagedResources, DIALECT_FILE);
  return toDialect(existsSync(path) ? readFileSync(path, 'utf8') : '');
}
