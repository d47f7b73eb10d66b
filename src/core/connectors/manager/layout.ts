// Where a user's connectors are kept.
import { isAbsolute, join, posix, relative, resolve, win32 } from 'node:path';
import { CONNECTORS_BASE_DIR, CONNECTOR_COMMANDS_DIR } from '#shared/connectors/folders';
import { refuse } from '../errors.ts';

/** Every operation carries one. It goes stale when the user signs out. */
export interface ConnectorSession {
  /** The user's root folder. */
  root: string;
  epoch: number;
}

export const registryFile = ({ root }: ConnectorSession) => join(root, CONNECTORS_BASE_DIR, 'registry.json');
export const packagesRoot = ({ root }: ConnectorSession) => join(root, CONNECTORS_BASE_DIR, 'packages');
/** Says which version the market last had for a connector, and when. */
export const offerFile = (session: ConnectorSession, id: string) => join(packagesRoot(session), id, 'offer.json');
export const journalDir = ({ root }: ConnectorSession) => join(root, CONNECTORS_BASE_DIR, 'transactions');
export const commandDir = ({ root }: ConnectorSession) => join(root, CONNECTOR_COMMANDS_DIR);

/** The home folder of a connector's program, which also holds its secrets. */
export const profileDir = ({ root }: ConnectorSession, id: string) => join(root, CONNECTORS_BASE_DIR, 'profiles', id);

/** Resolves the `directory` of a registry entry. */
export function packageDirectory(session: ConnectorSession, directory: string): string {
  const folder = resolve(packagesRoot(session), directory);
  const inside = relative(packagesRoot(session), folder);
  const isOutside = inside === '' || inside.startsWith('..') || isAbsolute(inside);
  if (posix.isAbsolute(directory) || win32.isAbsolute(directory) || isOutside) refuse('连接器安装记录路径无效');
  return folder;
}
