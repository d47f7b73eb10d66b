const ID = /^[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/;
const MAX_ID_LENGTH = 64;

/** A skill folder's name holds the connector's id and its own name. */
export const MAX_SKILL_NAME_LENGTH = 128;

/** The command of a signed connector is this prefix and its id. */
export const CONNECTOR_COMMAND_PREFIX = 'znw-';

/** Ids with this prefix are reserved for connectors that are never offered to users. */
const INTERNAL_PREFIX = 'internal-';

/** The rule for the ids of connectors, publishers and keys, and with a larger `maxLength` for skill folders. */
export function validConnectorId(value: unknown, maxLength = MAX_ID_LENGTH): value is string {
  return typeof value === 'string' && value.length <= maxLength && ID.test(value);
}

/** Whether a connector may be offered and operated. */
export function connectorIsPublic(id: string): boolean {
  return validConnectorId(id) && !id.startsWith(INTERNAL_PREFIX);
}

/** Returns the address if a package may be downloaded from it. */
export function connectorPackUrl(value: unknown): string | undefined {
  if (typeof value !== 'string' || !URL.canParse(value)) return undefined;
  const url = new URL(value);
  return url.protocol === 'https:' && !url.username && !url.password ? url.href : undefined;
}
