import { existsSync, readFileSync } from 'node:fs';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { replaceFile } from '../store/durable.ts';
import type { ServiceContext } from './context.ts';
import type { CommandOptions, CommandResult } from './runner.ts';
import { cltEnvironment } from './sdk-home.ts';

export const STATUS_TIMEOUT_MS = 20_000;
const LOGIN_TIMEOUT_MS = 300_000;
const BRIDGE_CONFIG_FILE = 'connector-config.json';
const PROXY_VARIABLES = ['HTTPS_PROXY', 'HTTP_PROXY', 'https_proxy', 'http_proxy'];

export const bridgeSettings = (spec: ConnectorRuntimeSpec) => spec.remoteMcp ?? spec.vendorCli;
export const loginTimeout = (spec: ConnectorRuntimeSpec) => spec.loginTimeoutMs ?? LOGIN_TIMEOUT_MS;

/** A path inside the installed npm package. */
export function packagePath(context: ServiceContext, spec: ConnectorRuntimeSpec, ...path: string[]): string {
  const name = (spec.npmPackage ?? '').replace(/(?!^)@.*$/, '');
  return context.connectorDir(spec, 'node_modules', name, ...path);
}

export function installReady(context: ServiceContext, spec: ConnectorRuntimeSpec): boolean {
  if (spec.cliRuntime !== 'node') return existsSync(context.exePath(spec));
  if (!spec.nodeEntry || !existsSync(packagePath(context, spec, spec.nodeEntry))) return false;
  // The shim is written last. Without it the install broke off, and the agent has no command.
  const files = [spec.bundledNodeEntry, bridgeSettings(spec) && BRIDGE_CONFIG_FILE, spec.shimName];
  return files.every((name) => !name || existsSync(context.commandPath(spec, name)));
}

/** Returns the command that starts the connector's tool, or undefined if it isn't installed. */
export function resolveInvocation(
  context: ServiceContext,
  spec: ConnectorRuntimeSpec,
): { cmd: string; preArgs: string[] } | undefined {
  if (!installReady(context, spec)) return undefined;
  if (spec.cliRuntime !== 'node') return { cmd: context.exePath(spec), preArgs: [] };
  const cmd = context.options.node.exe;
  if (!existsSync(cmd)) return undefined;
  refreshBridgeResources(context, spec);
  return { cmd, preArgs: [launchEntry(context, spec)] };
}

export function launchEntry(context: ServiceContext, spec: ConnectorRuntimeSpec): string {
  const { bundledNodeEntry, nodeEntry = '' } = spec;
  return bundledNodeEntry ? context.connectorDir(spec, bundledNodeEntry) : packagePath(context, spec, nodeEntry);
}

/** Runs at every invocation, so that the connector's folder follows an update of the application. */
export function refreshBridgeResources(context: ServiceContext, spec: ConnectorRuntimeSpec): void {
  const settings = bridgeSettings(spec);
  if (!spec.bundledNodeEntry || !settings) return;
  const update = (name: string, content: Buffer) => {
    const file = context.connectorDir(spec, name);
    if (!existsSync(file) || !readFileSync(file).equals(content)) replaceFile(file, content);
  };
  for (const name of [spec.bundledNodeEntry, ...(spec.bundledSupportFiles ?? [])]) {
    update(name, readFileSync(context.bundledPath(spec, name)));
  }
  update(BRIDGE_CONFIG_FILE, Buffer.from(JSON.stringify({ id: spec.id, ...settings })));
}

export async function runCli(
  context: ServiceContext,
  spec: ConnectorRuntimeSpec,
  args: string[],
  options: CommandOptions = { timeoutMs: STATUS_TIMEOUT_MS },
): Promise<CommandResult> {
  const invocation = resolveInvocation(context, spec);
  if (!invocation) return { code: null, stdout: '', stderr: '' };
  const env = (await specialEnvironment(context, spec, { ...process.env, ...options.env })) ?? options.env;
  return context.runner(invocation.cmd, [...invocation.preArgs, ...args], { ...options, env });
}

async function specialEnvironment(context: ServiceContext, spec: ConnectorRuntimeSpec, env: NodeJS.ProcessEnv) {
  const settings = bridgeSettings(spec);
  if (!settings) return spec.cltPrereq ? cltEnvironment(context.homeDir, env) : undefined;
  const proxy = await context.proxyUrl(settings.endpoint);
  const proxies = proxy ? PROXY_VARIABLES.map((name) => [name, proxy] as const) : [];
  return { ...env, NODE_USE_ENV_PROXY: '1', ...Object.fromEntries(proxies) };
}

/** Runs a vendor's executable as it is, without the changes of `runCli`. */
export function runExe(
  context: ServiceContext,
  spec: ConnectorRuntimeSpec,
  args: string[],
  options: CommandOptions = { timeoutMs: STATUS_TIMEOUT_MS },
): Promise<CommandResult> {
  return context.runner(context.exePath(spec), args, options);
}
