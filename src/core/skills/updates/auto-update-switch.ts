import { join } from 'node:path';
import { StateFile } from '#core/base';
import { isFields } from '#shared/lib/fields';

const FORMAT = {
  initial: () => ({ enabled: true }),
  damaged: () => ({ enabled: false }),
  parse: (json: unknown) => (isFields(json) ? { enabled: json.enabled !== false } : undefined),
  serialize: (state: { enabled: boolean }) => JSON.stringify(state),
};

const open = (dataDir: string) => new StateFile(join(dataDir, 'skill-updates.json'), FORMAT);

/** The switch is for this computer, and is on until the user turns it off. It counts as off if it can't be read. */
export async function getSkillAutoUpdate(dataDir: string): Promise<boolean> {
  const { enabled } = await open(dataDir)
    .read()
    .catch(() => ({ enabled: false }));
  return enabled;
}

export async function setSkillAutoUpdate(dataDir: string, enabled: boolean): Promise<void> {
  await open(dataDir).change(() => ({ enabled }));
}
