// A name's prefix doesn't prove whose a skill is: "lark-weekly" may be the user's own.
import { join } from 'node:path';
import { isValidSkillSlug } from '#core/skills';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { readOwnerMarker } from '../../activation/owner-marker.ts';

/** Where a signed package's marker has its version. */
export const BUILT_IN_VERSION = 'built-in';

export function isSafeSkillDirName(name: string): boolean {
  return isValidSkillSlug(name);
}

function isListed({ skillRootDirName, skillDirs = [], bundledSkillNames = [] }: ConnectorRuntimeSpec, name: string) {
  return [skillRootDirName, ...skillDirs, ...bundledSkillNames].includes(name);
}

/** Whether the connector may replace or delete this folder. Only a tool that installs its skills itself leaves no marker. */
export function isConnectorsFolder(spec: ConnectorRuntimeSpec, skillsDir: string, name: string): boolean {
  if (spec.skillsViaCli && isListed(spec, name)) return true;
  const { id, version } = readOwnerMarker(join(skillsDir, name));
  return id === spec.id && version === BUILT_IN_VERSION;
}
