import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Fields, fieldsOf } from '#shared/lib/fields';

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
