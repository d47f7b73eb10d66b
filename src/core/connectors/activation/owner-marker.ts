import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { CONNECTOR_RUNTIME_SPECS } from '#shared/connectors/catalog';
import { type Fields, fieldsOf, textOf } from '#shared/lib/fields';

/** Tells a connector's skill folder from one of the user's own. It holds the connector's `id` and `version`. */
export const OWNER_MARKER_FILE = '.connector-owner.json';

/** A folder without a readable marker belongs to nobody. */
export function readOwnerMarker(skillFolder: string): Fields {
  try {
    return fieldsOf(JSON.parse(readFileSync(join(skillFolder, OWNER_MARKER_FILE), 'utf8')));
  } catch {
    return {};
  }
}

/** Returns the id of the connector that brought the skill. */
export function connectorOfSkill(skillFolder: string): string | undefined {
  const name = basename(skillFolder);
  // These tools write their skills themselves, without a marker.
  const writer = [...CONNECTOR_RUNTIME_SPECS.values()].find(
    (spec) => spec.skillsViaCli && spec.skillDirs?.includes(name),
  );
  return textOf(readOwnerMarker(skillFolder).id) ?? writer?.id;
}
