/*
 * Decides which skills are listed, given the state of their connectors. When some skill belongs to
 * a connector, the connector store is loaded and followed, and its changes recompute the list
 * through the memo. The titles of connected connectors serve twice: to filter the skills and to be
 * noted for the snapshot.
 */
import { useEffect, useMemo } from 'react';
import { connectedConnectorDefinitions } from '#shared/connectors/lists';
import type { SkillRecord } from '#shared/skills/skills';
import { zarn } from '../bridge/zarn.ts';
import { type ConnectorDirectoryState, isConnectorConnected } from '../store/connectors/directory-store.ts';
import { useConnectorDirectoryStore, userSwitch } from '../store/index.ts';
import { SKILL_TITLES_KEY, noteSkillTitles } from './market-snapshot.ts';

userSwitch.register({ storageKeys: [SKILL_TITLES_KEY] });

/** Loads the connectors if they are needed, and follows their changes. */
export function useConnectorStates(isNeeded: boolean): void {
  useEffect(() => {
    if (!isNeeded) return;
    const { definitions, refresh, refreshInstalled } = useConnectorDirectoryStore.getState();
    // Definitions are fetched just when there are none, but the installed state is refreshed at
    // each start of the effect.
    if (definitions.length === 0) void refresh();
    void refreshInstalled();
    // The returned function becomes the effect's cleanup, so leaving the page or no longer needing
    // connectors ends the subscription.
    return zarn.connectors.onChanged(() => void refreshInstalled());
  }, [isNeeded]);
}

/** Leaves out the skills of connectors that aren't connected, or aren't known to be yet. */
export function useListedSkills(skills: SkillRecord[]): SkillRecord[] {
  const { definitions, directory, states } = useConnectorDirectoryStore();
  useConnectorStates(skills.some(({ connectorId }) => connectorId !== undefined));
  return useMemo(() => {
    const titles = connectedTitles({ definitions, directory, states });
    // A skill without a connector passes whatever the store holds.
    const listed = skills.filter(({ connectorId }) => connectorId === undefined || titles.has(connectorId));
    noteSkillTitles(listed, titles);
    return listed;
  }, [skills, definitions, directory, states]);
}

function connectedTitles({
  definitions,
  directory,
  states,
}: Pick<ConnectorDirectoryState, 'definitions' | 'directory' | 'states'>): Map<string, string> {
  const connected = connectedConnectorDefinitions(states, directory, definitions);
  return new Map(connected.filter(({ id }) => isConnectorConnected(states[id])).map(({ id, name }) => [id, name]));
}
