/*
 * Combines connector definitions, the user's states and the cloud directory into the lists to
 * display. The market list follows the directory and the connected list follows the definitions;
 * the menu puts the second before the first without repeating an id. Both leave out withdrawn and
 * internal connectors and pass their rows through the same overlay, so a connector looks alike in
 * either. A missing directory yields an empty market list and connected rows with their own texts.
 */
import { CONNECTOR_CATALOG } from './catalog.ts';
import type { ConnectorDefinition, ConnectorDirectory, ConnectorDirectoryEntry, ConnectorState } from './connectors.ts';
import { MAX_TITLE_LENGTH, displayText, displayTexts, remoteConnectorIcon } from './directory.ts';
import { connectorIsPublic } from './ids.ts';

type States = Readonly<Record<string, ConnectorState | undefined>>;
type Definitions = readonly ConnectorDefinition[];
type Directory = ConnectorDirectory | null | undefined;

const isWithdrawn = ({ hidden, retired }: ConnectorDefinition) => hidden === true || retired === true;

/** Overlays a definition with the texts, icon and categories of its directory entry. */
export function connectorPresentation(
  definition: ConnectorDefinition,
  entry: ConnectorDirectoryEntry | undefined,
): ConnectorDefinition {
  // Also covers a missing entry. The definition then comes back as the same object, not as a copy.
  if (entry?.id !== definition.id) return definition;
  // Cleaning can empty the list, and then the definition's own examples are used.
  const examples = displayTexts(entry.examples ?? []);
  return {
    ...definition,
    name: displayText(entry.title, MAX_TITLE_LENGTH) ?? definition.name,
    description: displayText(entry.description) ?? definition.description,
    examples: examples.length > 0 ? examples : definition.examples,
    icon: remoteConnectorIcon(entry.icon) ?? remoteConnectorIcon(definition.icon),
    categories: entry.categories,
  };
}

/** In directory order. A package that isn't installed has no definition yet, and gets a placeholder. */
export function connectorMarketDefinitions(
  directory: Directory,
  definitions: Definitions = CONNECTOR_CATALOG,
): ConnectorDefinition[] {
  // One set serves two purposes: it starts with the withdrawn ids and then collects each id that
  // was listed, so the first entry of a repeated id wins.
  const skipped = new Set(definitions.filter(isWithdrawn).map(({ id }) => id));
  return (directory?.entries ?? []).flatMap((entry) => {
    const { id } = entry;
    if (!connectorIsPublic(id) || skipped.has(id)) return [];
    skipped.add(id);
    const known = definitions.find((definition) => definition.id === id);
    // The placeholder's name is the id, which remains visible if the entry has no usable title.
    return connectorPresentation(known ?? { id, name: id, description: '', skillName: '', examples: [] }, entry);
  });
}

/** Includes connectors that are switched off or need a new sign-in, because the user can disconnect these too. */
export function connectedConnectorDefinitions(
  states: States,
  directory: Directory,
  definitions: Definitions = CONNECTOR_CATALOG,
): ConnectorDefinition[] {
  // Without a directory this is an empty map, and the rows below keep their own texts.
  const entries = new Map(directory?.entries.map((entry) => [entry.id, entry]));
  // Starts from the definitions, so a connector that has a state but no definition gets no row.
  return definitions
    .filter(({ id }) => states[id]?.bound || states[id]?.needsNewSignIn)
    .filter((row) => connectorIsPublic(row.id) && !isWithdrawn(row))
    .map((row) => connectorPresentation(row, entries.get(row.id)));
}

export function connectorMenuDefinitions(
  states: States,
  directory: Directory,
  definitions: Definitions = CONNECTOR_CATALOG,
  includeMarket = true,
): ConnectorDefinition[] {
  const connected = connectedConnectorDefinitions(states, directory, definitions);
  if (!includeMarket) return connected;
  const listed = new Set(connected.map(({ id }) => id));
  // Connected connectors are removed from the market part, not the other way round: with "mail"
  // connected and a directory of "new" and "mail", the menu is "mail", "new".
  return [...connected, ...connectorMarketDefinitions(directory, definitions).filter(({ id }) => !listed.has(id))];
}
