/*
 * Gathers what connector operations work with into one type, so that they can take a single
 * argument and share the same sessions, gate and stores. It imports types only, so using it loads
 * none of these modules at run time.
 */
import type { LegacyConnectors } from '../collaborators.ts';
import type { Commands } from './commands.ts';
import type { OperationGate } from './gate.ts';
import type { McpDrivers } from './mcp-drivers.ts';
import type { ConnectorManagerOptions } from './options.ts';
import type { Packages } from './packages.ts';
import type { Programs } from './programs.ts';
import type { Secrets } from './secrets.ts';
import type { Sessions } from './sessions.ts';

/** The parts of the manager, as its operations use them. */
export interface ManagerContext {
  logger: ConnectorManagerOptions['logger'];
  limits: ConnectorManagerOptions['limits'];
  legacy: LegacyConnectors;
  sessions: Sessions;
  gate: OperationGate;
  packages: Packages;
  secrets: Secrets;
  programs: Programs;
  drivers: McpDrivers;
  commands: Commands;
}
