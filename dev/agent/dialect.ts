import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * The protocol often allows two forms of the same thing. The alternate dialect takes the other one wherever it can,
 * so the app can't come to depend on this agent's habits.
 */
export type Dialect = 'usual' | 'alternate';

/** A file among the packaged resources, because the app passes only known environment variables to the agent. */
export const DIALECT_FILE = 'dialect.txt';

export function readDialect(packagedResources: string): Dialect {
  const path = join(packagedResources, DIALECT_FILE);
  return existsSync(path) && readFileSync(path, 'utf8') === 'alternate' ? 'alternate' : 'usual';
}
