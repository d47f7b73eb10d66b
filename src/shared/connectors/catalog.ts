import type { ConnectorDefinition } from './connectors.ts';

/** The built-in connectors. Take copies: the core and the window share these rows. */
export const CONNECTOR_CATALOG: readonly ConnectorDefinition[] = [];

export function getConnectorDef(id: string): ConnectorDefinition | undefined {
  return CONNECTOR_CATALOG.find((definition) => definition.id === id);
}
