import { join } from 'node:path';
import { writeFileAtomic } from '#core/base';
import { fieldsOf } from '#shared/lib/fields';
import { readJson } from '../folders.ts';

const settingsFile = (dataDir: string) => join(dataDir, 'skill-updates.json');

/** The switch is for this computer, and is on until the user turns it off. */
export async function getSkillAutoUpdate(dataDir: string): Promise<boolean> {
  return fieldsOf(await readJson(settingsFile(dataDir))).enabled !== false;
}

export function setSkillAutoUpdate(dataDir: string, enabled: boolean): Promise<void> {
  return writeFileAtomic(settingsFile(dataDir), JSON.stringify({ enabled }));
}
