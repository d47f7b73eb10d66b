/*
 * Checks the decoded manifest of a connector package and rebuilds it as a `ConnectorManifestV2`,
 * which can then be mapped to a `ConnectorDefinition`. The manifest arrives as `unknown`: nested
 * objects pass through `record`, and texts, paths, versions and platforms through the shared
 * rules. The first broken rule ends the parse through `refuse`, so a caller gets a complete
 * manifest or none. Members that aren't read here are dropped, not refused.
 */
import type { ConnectorDefinition, ConnectorField, ConnectorGuide } from '#shared/connectors/connectors';
import { CONNECTOR_COMMAND_PREFIX, MAX_SKILL_NAME_LENGTH, validConnectorId } from '#shared/connectors/ids';
import { textOf } from '#shared/lib/fields';
import { refuse } from '../errors.ts';
import { type PackagePlatform, boundedText, packageV2Path, platforms, record } from './values.ts';
import { packageV2HostCompatible, semver } from './versions.ts';

/** What a package's `hostApi` range is tested against. */
const HOST_API_VERSION = '2.0.0';
const INVALID = '连接器清单无效';
const MAX_TEXT = 4096;

export type ProfileSchema = string | number;

export interface ConnectorManifestV2 {
  id: string;
  publisher: string;
  version: string;
  hostApi: string;
  platforms: PackagePlatform[];
  kind: 'cli' | 'mcp';
  /** The path of the configuration file. */
  config: string;
  skills: string[];
  display: { name: string; description: string; examples: string[]; icon?: string };
  auth: {
    /** "none" needs no sign-in. With "driver-managed", a status check can confirm an earlier one. */
    mode: string;
    fields?: ConnectorField[];
    guide?: ConnectorGuide;
    loginHint?: string;
    /** Names the shape of the stored authorization. A connected connector can't change it. */
    profileSchema: ProfileSchema;
  };
}

/**
 * The hyphen after the id matters: for the id `mail`, `connector-mail-send` passes, but
 * `connector-mailbox-send` doesn't.
 */
export function isSkillOf(id: string, name: unknown): name is string {
  return validConnectorId(name, MAX_SKILL_NAME_LENGTH) && name.startsWith(`connector-${id}-`);
}

export function parsePackageManifestV2(value: unknown, id: string): ConnectorManifestV2 {
  const raw = record(value, INVALID);
  const { publisher, kind, hostApi, skills = [] } = raw;
  // `id` is the one the caller asked for, so a manifest of another connector can't be loaded under
  // it.
  if (raw.id !== id || !validConnectorId(publisher)) refuse('连接器签名发布身份与清单不一致');
  if (kind !== 'cli' && kind !== 'mcp') refuse(INVALID);
  if (!packageV2HostCompatible(hostApi, HOST_API_VERSION)) refuse('连接器与当前应用版本不兼容，请更新应用后重试');
  // A set drops duplicates: a name listed twice gives a set of 1 for a list of 2, which is
  // refused.
  if (!Array.isArray(skills) || !skills.every((name) => isSkillOf(id, name)) || new Set(skills).size < skills.length) {
    refuse('连接器技能名称无效');
  }
  // `hostApi` can be cast because `packageV2HostCompatible` has already refused anything but a
  // string.
  return {
    id,
    publisher,
    version: semver(raw.version),
    hostApi: hostApi as string,
    platforms: platforms(raw.platforms),
    kind,
    config: packageV2Path(raw.config),
    skills,
    display: parseDisplay(raw.display),
    auth: parseAuth(raw.auth),
  };
}

function parseDisplay(value: unknown): ConnectorManifestV2['display'] {
  const { name, description, examples = [], icon } = record(value, INVALID);
  if (!Array.isArray(examples)) refuse(INVALID);
  const isRemote = typeof icon === 'string' && icon.startsWith('https://');
  return {
    name: boundedText(name, 128, INVALID),
    description: textOf(description) ?? '',
    examples: examples.map((example) => boundedText(example, MAX_TEXT, INVALID)),
    icon: icon === undefined || isRemote ? icon : packageV2Path(icon),
  };
}

/**
 * A numeric `profileSchema` stays a number, so 1 and "1" remain different shapes. `mode` may be
 * any text of up to 64 characters that isn't blank; this parser knows no fixed list.
 */
function parseAuth(value: unknown): ConnectorManifestV2['auth'] {
  const { mode, fields = [], guide, loginHint, profileSchema } = record(value, INVALID);
  if (!Array.isArray(fields)) refuse(INVALID);
  return {
    mode: boundedText(mode, 64, INVALID),
    // An empty list would make the window ask for an empty form.
    fields: fields.length > 0 ? fields.map(parseField) : undefined,
    guide: guide === undefined ? undefined : parseGuide(guide),
    loginHint: textOf(loginHint),
    profileSchema: typeof profileSchema === 'number' ? profileSchema : boundedText(profileSchema, 128, INVALID),
  };
}

/**
 * Only a literal `true` makes a field required; 1 or "true" leaves it optional. The default type
 * applies only if `type` is absent, so null is refused.
 */
function parseField(value: unknown): ConnectorField {
  const { name, label, type = 'text', required } = record(value, INVALID);
  return {
    name: boundedText(name, 128, INVALID),
    label: boundedText(label, 128, INVALID),
    type: boundedText(type, 32, INVALID),
    required: required === true,
  };
}

function parseGuide(value: unknown): ConnectorGuide {
  const { url, description } = typeof value === 'string' ? { description: value, url: '' } : record(value, INVALID);
  return {
    url: typeof url === 'string' && url.startsWith('https://') ? url : undefined,
    description: textOf(description),
  };
}

/**
 * An icon inside the package is left out, because its path means nothing without the package's
 * folder.
 */
export function manifestToConnectorDef({ id, display, auth }: ConnectorManifestV2): ConnectorDefinition {
  return {
    id,
    name: display.name,
    description: display.description,
    examples: display.examples,
    icon: display.icon?.startsWith('https://') ? display.icon : undefined,
    skillName: CONNECTOR_COMMAND_PREFIX + id,
    noAuth: auth.mode === 'none',
    connectionFields: auth.fields,
    connectionGuide: auth.guide,
    loginHint: auth.loginHint,
    unbindHint: '解绑会清除该连接器的本机授权和同步技能，安装版本保留。',
  };
}
