/*
 * Turns the parsed JSON of a package's config file into a typed config, or refuses it with one
 * general message. The manifest's kind picks the parser, and both build a new object whose known
 * members have passed the rules in `values.ts`. The CLI parser drops members it doesn't know,
 * whereas the MCP parser keeps them.
 */
import { refuse } from '../errors.ts';
import type { ConnectorManifestV2 } from './manifest.ts';
import {
  boundedText,
  commandArgs,
  isIntegerIn,
  packageV2Domain,
  packageV2HttpsUrl,
  packageV2Path,
  record,
} from './values.ts';

const INVALID = '连接器配置文件无效';

export interface ConnectorCliConfigV2 {
  /** The entry of kind "node" is a script. Any other entry is the executable itself. */
  runtime: { kind: string; entry: string; args: string[] };
  /** Argument lists by name: "login", "status" and "logout". */
  lifecycle: Partial<Record<string, string[]>>;
  authorizationDomains: string[];
  credentialInput?: 'stdin-json';
  /**
   * In milliseconds, from 1 to 900,000, which is 15 minutes.
   */
  loginTimeoutMs?: number;
}

export interface ConnectorMcpConfigV2 {
  url: string;
  authentication: {
    /** Any kind but "token" and "oauth2" sends no credentials. */
    kind: string;
    headerName?: string;
    queryParameter?: string;
    /**
     * The name of the stored secret to use. A login falls back to `DEFAULT_SECRET_REF` if it is
     * missing.
     */
    secretRef?: string;
    authorizationDomains: string[];
    scopes?: string[];
    clientId?: string;
    clientSecretRef?: string;
    authorizationServer?: string;
  };
}

export type PackageConfig = ConnectorCliConfigV2 | ConnectorMcpConfigV2;

export function parsePackageConfigV2(value: unknown, { kind }: ConnectorManifestV2): PackageConfig {
  return kind === 'cli' ? parseCliConfig(value) : parseMcpConfig(value);
}

function parseCliConfig(value: unknown): ConnectorCliConfigV2 {
  const { runtime, lifecycle = {}, authorizationDomains, credentialInput, loginTimeoutMs } = record(value, INVALID);
  const { kind, entry, args } = record(runtime, INVALID);
  if (credentialInput !== undefined && credentialInput !== 'stdin-json') refuse(INVALID);
  if (loginTimeoutMs !== undefined && !isIntegerIn(loginTimeoutMs, 1, 900_000)) refuse(INVALID);
  // The names aren't restricted here, so a missing "login" passes and is refused only when a login
  // needs it.
  const commands = Object.entries(record(lifecycle, INVALID));
  return {
    runtime: { kind: text(kind), entry: packageV2Path(entry), args: commandArgs(args) },
    lifecycle: Object.fromEntries(commands.map(([name, list]) => [name, commandArgs(list, true)])),
    authorizationDomains: listOf(authorizationDomains, packageV2Domain) ?? [],
    credentialInput,
    loginTimeoutMs,
  };
}

/** Unknown members are kept, so that a change of them counts as a change of the service. */
function parseMcpConfig(value: unknown): ConnectorMcpConfigV2 {
  // A config without `authentication` is read as kind "none", but one that is present must name
  // its kind.
  const { url, authentication = { kind: 'none' }, ...unknown } = record(value, INVALID);
  // A `runtime` belongs to a CLI config, so its presence here means that the file doesn't fit the
  // manifest's kind.
  if ('runtime' in unknown) refuse(INVALID);
  const raw = record(authentication, INVALID);
  // Only undefined counts as missing. A `null` in the file is passed to the rule like any other
  // value.
  const optional = (name: string, rule = text) => (raw[name] === undefined ? undefined : rule(raw[name]));
  // The spreads come first, so that the checked values replace the raw ones of the same name. In
  // the other order, unchecked input would win.
  return {
    ...unknown,
    url: packageV2HttpsUrl(url),
    authentication: {
      ...raw,
      kind: text(raw.kind),
      headerName: optional('headerName'),
      queryParameter: optional('queryParameter'),
      secretRef: optional('secretRef'),
      authorizationDomains: listOf(raw.authorizationDomains, packageV2Domain) ?? [],
      scopes: listOf(raw.scopes, text),
      clientId: optional('clientId'),
      clientSecretRef: optional('clientSecretRef'),
      authorizationServer: optional('authorizationServer', packageV2HttpsUrl),
    },
  };
}

function text(value: unknown): string {
  return boundedText(value, 2048, INVALID);
}

/**
 * Keeps a missing list apart from an empty one: `scopes` stays undefined when absent, while the
 * callers turn missing domains into `[]`. The arrow function passes only the item, so the index
 * from `map` can't reach a rule as its second argument.
 */
function listOf(value: unknown, rule: (item: unknown) => string): string[] | undefined {
  if (value === undefined) return undefined;
  return Array.isArray(value) ? value.map((item) => rule(item)) : refuse(INVALID);
}
