import type { Log } from '#core/base';
import type { AgentLimits } from '#core/runtime';
import type { Platform } from '#shell';
import type { ConnectorProcessOptions, ConnectorProcessResult, ProcessControl } from '../cli/runner.ts';
import type { Fetcher, LegacyConnectors, McpDriver, McpDriverOptions } from '../collaborators.ts';
import type { PackageDownloader } from '../store/download.ts';

export interface SecretCodec {
  encrypt(text: string): Promise<Buffer>;
  decrypt(bytes: Buffer): Promise<string>;
}

export interface ConnectorManagerOptions {
  /** Returns the signed-in user's root folder. */
  dovrinRootProvider(): string | undefined;
  resourcesDir: string;
  /** The script that a command shim loads. */
  hostScript: string;
  platform: ProcessControl & Pick<Platform, 'kind' | 'pipePath'>;
  logger: Pick<Log, 'info' | 'warn'>;
  limits: Pick<AgentLimits, 'requireHost' | 'requireNoLimits'>;
  /** Replaces the installation's trusted keys. */
  trustKeys?: readonly unknown[];
  /** Without it, no secret can be stored. */
  secretCodec?: SecretCodec;
  downloadPackage: PackageDownloader;
  /** How long a downloaded package counts as the newest one at its address. By default a day. */
  updateIntervalMs?: number;
  /** Rejects if no program can open the page. */
  urlOpener?(url: string): Promise<void>;
  /** Returns the path of the Node executable, or undefined if there is none. */
  nodeProvider(): Promise<string | undefined>;
  processRunner?(options: ConnectorProcessOptions): Promise<ConnectorProcessResult>;
  createLegacy(excludedConnectorIds: string[]): LegacyConnectors;
  excludedConnectorIds?: string[];
  createMcpDriver(options: McpDriverOptions): McpDriver;
  mcpFetcher?: Fetcher;
  mcpIdleTimeoutMs?: number;
}
