import { readFileSync } from 'node:fs';
import type { ConnectorHealth, ConnectorState } from '#shared/connectors/connectors';
import { validConnectorId } from '#shared/connectors/ids';
import { errorCode } from '#shared/lib/errors';
import { fieldsOf, isFields } from '#shared/lib/fields';
import { refuse } from '../errors.ts';
import type { ProfileSchema } from '../package/manifest.ts';
import { type ConnectorSession, packageDirectory, registryFile } from './layout.ts';

export interface InstalledVersion {
  /** Relative to the packages folder. */
  directory: string;
  version: string;
  digest: string;
  profileSchema: ProfileSchema;
}

export interface ConnectorRegistryEntry extends InstalledVersion {
  bound: boolean;
  disabled: boolean;
  health: ConnectorHealth;
  /** The skills that the user deleted. They stay deleted until the next install or sign-in. */
  removedSkills: string[];
  /** The version that a rollback returns to. */
  previous?: InstalledVersion;
}

/** The entries by connector id. A map, because "constructor" is a valid id. */
export type ConnectorRegistry = Map<string, ConnectorRegistryEntry>;

/** A damaged file is reported and left as it is. */
export function readRegistry(session: ConnectorSession): ConnectorRegistry {
  try {
    const { schemaVersion, active } = fieldsOf(JSON.parse(readFileSync(registryFile(session), 'utf8')));
    const entries = Object.entries(fieldsOf(active));
    const areValid = entries.every(([id, entry]) => validConnectorId(id) && isEntry(session, entry));
    if (schemaVersion === 2 && isFields(active) && areValid) return new Map(entries) as ConnectorRegistry;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return new Map();
  }
  return refuse('连接器安装记录损坏，无法安全加载');
}

function isEntry(session: ConnectorSession, value: unknown): boolean {
  const { directory, bound, disabled, removedSkills } = fieldsOf(value);
  if (typeof directory !== 'string') return false;
  packageDirectory(session, directory);
  return typeof bound === 'boolean' && typeof disabled === 'boolean' && Array.isArray(removedSkills);
}

export function versionOf({ directory, version, digest, profileSchema }: InstalledVersion): InstalledVersion {
  return { directory, version, digest, profileSchema };
}

/** A program that has lost its sign-in stays bound, so that the agent can still call it. */
export const hasSignIn = ({ bound, health }: ConnectorRegistryEntry) => bound && health !== 'auth-required';

export function stateOf(id: string, entry: ConnectorRegistryEntry): ConnectorState {
  const { disabled, version: packageVersion, previous, health } = entry;
  const bound = hasSignIn(entry);
  const needsNewSignIn = entry.bound && !bound;
  const previousVersion = previous?.version;
  return { id, installed: true, bound, disabled, packageVersion, previousVersion, health, needsNewSignIn };
}
