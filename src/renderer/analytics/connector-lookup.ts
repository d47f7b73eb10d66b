/*
 * Resolves a resource call to a connector definition. In each list an id match wins over a name
 * match, and the fetched list is kept for a minute.
 */
import type { ResourceCall } from '#shared/chat/events';
import { CONNECTOR_CATALOG } from '#shared/connectors/catalog';
import type { ConnectorDefinition } from '#shared/connectors/connectors';

const CONNECTOR_DEFS_TTL_MS = 60_000;

export const normalizeIdentity = (name = '') => name.trim().toLowerCase();

/** Returns a function that finds the connector behind a call, among the installed ones or else the built-in ones. */
export function createConnectorLookup(definitions: () => Promise<ConnectorDefinition[]>) {
  let cached: { at: number; rows: Promise<ConnectorDefinition[]> } | undefined;

  function listConnectorDefs(): Promise<ConnectorDefinition[]> {
    if (!cached || Date.now() - cached.at >= CONNECTOR_DEFS_TTL_MS) {
      // The promise is cached rather than its rows, so calls during a fetch share it. A failed
      // fetch counts as an empty list for the same 60 seconds, which leaves the catalog to answer.
      cached = { at: Date.now(), rows: definitions().catch(() => []) };
    }
    return cached.rows;
  }

  return async ({ resourceId, resourceName }: ResourceCall): Promise<ConnectorDefinition | undefined> => {
    const command = normalizeIdentity(resourceName);
    // An empty command matches nothing; otherwise a call without a name would fit a definition
    // without a skillName.
    const findIn = (rows: readonly ConnectorDefinition[]) =>
      rows.find(({ id }) => id === resourceId.trim()) ??
      rows.find(({ skillName }) => command && normalizeIdentity(skillName) === command);
    return findIn(await listConnectorDefs()) ?? findIn(CONNECTOR_CATALOG);
  };
}
