import { join } from 'node:path';
import { StateFile } from '#core/base';
import { fieldsOf, isFields, textOf } from '#shared/lib/fields';
import { hashDirectory, sha256 } from '../packs/digests.ts';

/** The built-in skills that were copied for a user, by slug. */
export type SkillsSyncStamp = Map<string, { version: string; hash: string }>;

const FORMAT = {
  initial: (): SkillsSyncStamp => new Map(),
  parse(json: unknown): SkillsSyncStamp | undefined {
    if (!isFields(json)) return undefined;
    const records = Object.entries(fieldsOf(json.skills)).map(([slug, record]) => {
      const { version, hash } = fieldsOf(record);
      return [slug, { version: textOf(version) ?? '', hash: textOf(hash) ?? '' }] as const;
    });
    return new Map(records);
  },
  serialize: (stamp: SkillsSyncStamp) => JSON.stringify({ skills: Object.fromEntries(stamp) }, null, 2),
};

/** Lets `change` edit the user's stamp, and writes it if it differs. Changes run one at a time. */
export async function withStamp<T>(userRoot: string, change: (stamp: SkillsSyncStamp) => Promise<T>): Promise<T> {
  let result: T;
  await new StateFile(join(userRoot, 'skills-sync.json'), FORMAT).change(async (stored) => {
    const stamp = new Map(stored);
    result = await change(stamp);
    return FORMAT.serialize(stamp) === FORMAT.serialize(stored) ? stored : stamp;
  });
  return result!;
}

export async function skillHash(dir: string, version: string): Promise<string> {
  return sha256(`${version}\0${await hashDirectory(dir)}`);
}
